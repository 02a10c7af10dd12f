import type { Material } from '~/model/records/materials'
import { moneyText } from '~/model/rules/moneyText'
import { companyOfRequest } from '~/app/common/companyOfRequest'
import { storage } from '~/app/frame/storage'

/** Whose things are meant: two spellings on the wire. */
export const warehouse = () => ({ ...companyOfRequest(), organizationiId: storage.get('OrganizingId') })

/** What a card says of a thing; nothing reads "-". */
export const factsOf = ({
  code,
  unit,
  specification,
  brand,
  price,
  startDate,
  endDate,
  shelves,
}: Material): [label: string, value: string][] => [
  ['商品码', code],
  ['单位', unit],
  ['规格', specification],
  ['品牌', brand],
  ['价格', price && moneyText(price, '元')],
  ['保质期', startDate && `${startDate} - ${endDate}`],
  ['货架号', shelves],
]
