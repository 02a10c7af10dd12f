import { expect, test } from 'vitest'
import { userBodies } from './people'

test('a card’s number is taken as it stands there, and a name has letters', () => {
  const read = (name: string, idNo: string) => userBodies.addReal.safeParse({ name, idNo, ids: [1, 2] })
  for (const typed of ['110101199003078515', '110101 19900307 8515', '\u200b110101199003078515 '])
    expect(read('张伟', typed).data?.idNo).toBe('110101199003078515')
  for (const short of ['110101 19900307 85', '11010119900307851\u200b'])
    expect(read('张伟', short).error?.issues[0].message).toBe('身份证号格式不正确')
  for (const name of ['', ' ', '\u200b', '🎉', '-'])
    expect(read(name, '110101199003078515').error?.issues[0].message).toBe('请输入姓名')
  for (const name of ['𠮷㛃', "O'Neill", '阿依古丽·买买提江'])
    expect(read(name, '110101199003078515').success).toBe(true)
})
