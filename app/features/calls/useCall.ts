import { computed, onUnmounted, ref, shallowRef } from 'vue'
import { toast } from '~/app/frame/dialogs'
import { onPageShow } from '~/app/frame/pageEvents'
import { backPages, stack, topPage, usePage } from '~/app/frame/pages'
import { avengineKit } from '~/app/im'
import { type CallSession, CallState, type ParticipantProfile } from '~/app/im/client/callEngine'
import { store } from '~/app/im/store'
import { askForPermission } from './callPermission'

const two = (value: number) => String(value).padStart(2, '0')
/** Minutes and seconds; hours once there are any. */
const timestampFormat = (ms: number) => {
  const seconds = Math.floor(ms / 1000)
  const hours = Math.floor(seconds / 3600)
  return `${hours ? `${two(hours)}:` : ''}${two(Math.floor((seconds % 3600) / 60))}:${two(seconds % 60)}`
}

/** The call under way, for whatever shows it. */
export const useSession = () => {
  const call = shallowRef<CallSession | null>(avengineKit.currentCallSession())
  const others = shallowRef<ParticipantProfile[]>([])
  const now = ref(0)
  const read = () => {
    now.value = Date.now()
    call.value = avengineKit.currentCallSession()
    others.value = call.value ? avengineKit.getParticipantProfiles(call.value.callId) : []
  }
  read()
  const timer = setInterval(read, 1000)
  onUnmounted(() => clearInterval(timer))
  const duration = computed(() =>
    call.value?.connectedTime ? timestampFormat(Math.max(0, now.value - call.value.connectedTime)) : '00:00',
  )
  return { call, others, duration, read }
}

/** What both call pages do. They stay while their call runs, and never longer. */
export const useCall = () => {
  const page = usePage()
  const session = useSession()
  const { call, read } = session
  const id = () => call.value?.callId ?? ''

  // Nothing talks into the call.
  store.playVoice(null)
  for (const film of document.querySelectorAll<HTMLVideoElement>('video[controls]')) film.pause()

  const listen = () => {
    const names = [
      'didChangeState',
      'didChangeMode',
      'didParticipantJoined',
      'didParticipantLeft',
      'didReceiveRemoteVideoTrack',
      'didCreateLocalVideoTrack',
      'didVideoMuted',
      'didCallEndWithReason',
    ] as const
    avengineKit.setSessionCallback(Object.fromEntries(names.map(name => [name, read])))
  }
  page.mayLeave = () => !avengineKit.currentCallSession()
  // It may have ended while the page was on its way, or lay under another one.
  onPageShow(() => {
    listen()
    read()
    if (!call.value && topPage() === page) backPages()
  })

  // Whatever closed the page, its call must not go on unseen.
  onUnmounted(() => {
    const callId = id()
    if (callId && avengineKit.currentCallSession()?.callId === callId) avengineKit.minimize(callId)
  })

  const hangUp = () => avengineKit.endCall(id())
  const minimize = () => {
    if (!avengineKit.checkOverlayPermission()) return toast('需要悬浮窗权限')
    // Whom to invite is chosen above it.
    backPages(stack.length - stack.indexOf(page))
    avengineKit.minimize(id())
  }
  // One that rings waits for its answer.
  page.makeRoom = () => avengineKit.currentCallSession()?.state === CallState.STATUS_INCOMING || minimize()
  return {
    ...session,
    id,
    hangUp,
    async answer() {
      const { callId, audioOnly } = call.value!
      if (await avengineKit.plugin.check(audioOnly)) return avengineKit.answerCall(callId, false)
      avengineKit.endCall(callId)
      // The page takes with it what stands open above.
      setTimeout(askForPermission, 0, audioOnly)
    },
    mute: () => avengineKit.muteAudio(id(), !call.value!.audioMuted),
    switchCamera: () => avengineKit.switchCamera(id()),
    minimize,
  }
}
