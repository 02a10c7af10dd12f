import { z } from 'zod'
import { count, files, id, ids, maybeId, moment, people, text } from '~/model/records/wire'

const place = { organizationId: maybeId, projectId: maybeId }
const day = { roomStartTime: moment, roomEndTime: moment }

const room = z.object({
  ...place,
  name: text(30, '请输入会议室名称'),
  containNumber: z.coerce
    .number('请输入正确的容纳人数')
    .int('请输入正确的容纳人数')
    .min(1, '请输入正确的容纳人数')
    .max(100_000, '请输入正确的容纳人数'),
  position: text(60, '请输入所在位置'),
  deviceType: z.string('请选择设备').regex(/^[1-5](,[1-5]){0,4}$/, '请选择设备'),
})
/** What isn't sent stays as it is. */
const maybe = <Schema extends z.ZodType>(schema: Schema) => z.union([z.undefined(), schema])
const answer = z.object({ meetingInvitationId: id, reason: text(200) })
const mine = z.object({ organizationId: maybeId })

/** What the requests of `meetingApi` take. */
export const meetingBodies = {
  getmeetList: z.object({ ...place, status: count() }),
  querymeet: z.object({ ...place, ...day, status: count(), origin: count() }),
  meetdetail: z.object(day),
  createmeet: room,
  putmeet: room,
  queryschedule: mine,
  putschedule: z.object({
    ...place,
    roomId: maybeId,
    title: text(60, '请输入预定会议的标题！'),
    meetingStartTime: moment,
    meetingEndTime: moment,
    partakeUserIds: ids,
    annexs: maybe(files),
    location: maybe(text(60)),
    description: maybe(text(1000)),
  }),
  putscheduleuser: ids,
  addInvitation: z.object({
    ...place,
    meetingName: text(16, '会议室名称不能为空'),
    startTime: moment,
    endTime: moment,
    meetingAddress: text(10, '会议室地址不能为空'),
    meetingAbstract: text(1000),
    userBaseVos: people,
  }),
  myJoinInvitation: mine,
  myInvitation: mine,
  invitationPass: answer,
  invitationRefuse: answer,
}
