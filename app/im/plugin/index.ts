/*
 * Puts the messaging client together from its parts and hands pages one flat object of operations.
 * Reads come straight from the records in `local`; questions to the office pass through `ask`,
 * which ends in a success or fail callback, and news goes through `emit` to the one handler set by
 * `listen`. The parts need each other in a circle, so some are given arrow functions that look up
 * a later `const` only when called. None of those may run before that `const` is set, or the
 * access would throw.
 */
import { type Answer, type AskName, type Question, refusal, type Welcome } from '~/model/im/wire'
import { pickFiles } from '~/app/frame/device'
import { toast } from '~/app/frame/dialogs'
import { keepFile } from '~/app/frame/files'
import { otherWindow } from './activeWindow'
import { createCalls } from './calls/callPlugin'
import { createConnection } from './connection'
import type { Done, PluginContext } from './context'
import { codeOf } from './socketLine'
import { conversationOperations } from './conversations'
import { clearNotices, notify, subscribe } from './deviceNotices'
import { createInbox } from './inbox'
import { createLocalDatabase } from './localDatabase'
import { createLocalRecords } from './localRecords'
import { messageOperations } from './messages'
import { createOutbox } from './outbox'
import { peopleOperations } from './people'
import { createPushToTalk } from './pushToTalk/pushToTalkPlugin'
import { createUserSettings } from './userSettings'

export { mostTries } from './retries'
export type { Done } from './context'
export { otherWindow }

/** Pages ask these by themselves; all else somebody has pressed, in the window where they are. */
const looks = new Set<AskName>(['users', 'searchUsers', 'members', 'watch', 'message', 'search'])

/**
 * `args[0]` is the name of the event, and its values follow.
 */
type Handler = (event: { args: unknown[] }) => void

/**
 * The browser's messaging: answers every read at once from memory, keeps a database behind it and
 * one socket to the office. Lists and records are JSON texts; events come after the call that caused them.
 */
export const createPlugin = (
  origin: () => string = () => location.origin,
  renew = (): Promise<string | undefined> => Promise.resolve(undefined),
) => {
  let handler: Handler = () => {}
  // The handler is looked up when the microtask runs: a `listen` later in the same turn still gets
  // the event, while without a listener it is lost.
  const emit = (name: string, ...values: unknown[]) => queueMicrotask(() => handler({ args: [name, ...values] }))
  const call = (callback: Done | undefined, ...values: unknown[]) => queueMicrotask(() => callback?.(...values))
  // With the messages in another window, a question somebody pressed first waits for `cameHere`:
  // 'recall' does, 'members' goes out at once. If that waiting is refused, nothing is asked and
  // the error goes to the caller.
  const askHere = async <Name extends AskName>(name: Name, question: Question<Name>) => {
    if (otherWindow.isActive && !looks.has(name)) await connection.cameHere(10_000)
    return connection.line.ask(name, question)
  }
  // At most one of the two callbacks runs, and after `ask` has returned. Both go through `call`,
  // so an error thrown inside `success` doesn't lead to `fail`; without a `fail` the refusal is
  // dropped.
  const ask = <Name extends AskName>(
    name: Name,
    question: Question<Name>,
    success?: (answer: Answer<Name>) => void,
    fail?: Done,
  ) =>
    void askHere(name, question).then(
      answer => call(success, answer),
      error => call(fail, codeOf(error)),
    )
  /** Operations end with their success and fail callbacks. */
  const notSupported = (...given: unknown[]) => call(given.at(-1) as Done | undefined, refusal.notSupported)

  const greeted = (welcome: Welcome) => {
    calls.catchUp(welcome.calls)
    void subscribe(welcome.pushKey).then(token => {
      if (token) connection.setDeviceToken(token)
    })
  }
  const settled = () => {
    userSettings.tellAll()
    calls.settled()
  }

  const local = createLocalRecords()
  const inbox = createInbox(local, emit, uid => ask('recall', { uid }, undefined, () => toast('撤回失败，请重试')))
  // `filled` comes at the end of reading the database, so the outbox resumes with the saved unsent
  // messages in place. `outbox` is declared further down, hence the arrow function.
  const localDatabase = createLocalDatabase(local, () => outbox.resume())
  const connection = createConnection({
    local,
    localDatabase,
    inbox,
    origin,
    emit,
    greeted,
    settled,
    renew,
    leaving: toWindow => calls.leave(toWindow),
    isBusy: () => calls.isBusy(),
  })
  const context: PluginContext = { local, inbox, connection, emit, call, ask }
  const userSettings = createUserSettings(context)
  const outbox = createOutbox(context)
  // Takes `sendMessage` as a value, so the outbox has to exist before calls and push-to-talk are
  // made; the inbox, made earlier, gets their `hear` afterwards.
  const calls = createCalls(context, outbox.sendMessage)
  inbox.listenToCalls(calls.hear)
  const pushToTalk = createPushToTalk(context, userSettings, outbox.sendMessage)
  inbox.listenToPushToTalk(pushToTalk.hear)

  /** The clock of now: everybody and everything is here before the app hears of a connection, so it has nothing to load first. */
  const lastConnection = () => Math.floor(Date.now() / 1000)

  return {
    listen(next: Handler) {
      handler = next
    },
    /** Opens the last user's messages before the first page asks for them. */
    openLast: connection.openLast,
    tries: connection.tries,
    tryAgain: connection.tryAgain,
    calls,
    pushToTalk,

    initProto() {},
    // Returns without waiting for the socket. The host is ignored, and the result is in whole
    // seconds: 1500 ms gives 1.
    connect(_host: string, userId: string, token: string) {
      connection.connect(userId, token)
      return lastConnection()
    },
    // Only `clearSession` counts; the first argument has no effect.
    disconnect: (_noPush: boolean, clearSession: boolean) => connection.disconnect(clearSession),
    getConnectionStatus: connection.status,
    getUserId: () => local.userId,
    getClientId: connection.clientId,
    getServerDeltaTime: connection.serverDelta,
    registerMessageFlag: local.registerFlag,
    setDeviceToken: (_type: number, id: string) => connection.setDeviceToken(id),
    useSM4() {},
    setProxyInfo(..._five: unknown[]) {},
    setBackupAddressStrategy(_strategy: unknown) {},
    setBackupAddress(_host: unknown, _port: unknown) {},
    setUserAgent(_agent: string) {},
    addHttpHeader(_name: string, _value: string) {},

    ...conversationOperations(context, userSettings),
    ...messageOperations(context),
    ...peopleOperations(context, userSettings, notSupported),
    sendMessage: outbox.sendMessage,
    resendMessage: outbox.resendMessage,

    uploadMedia: outbox.uploadMedia,
    isSupportBigFilesUpload: () => false,
    // An empty choice ends without a callback; otherwise `success` gets the path under which
    // `keepFile` holds the file.
    chooseFile: (_kind: string, success?: Done, _fail?: Done) =>
      void pickFiles().then(
        ([file]) =>
          file && call(success, { path: keepFile(file, file.name, 'owed'), name: file.name, size: file.size }),
      ),
    getAuthorizedMediaUrl: (_uid: unknown, _type: unknown, url: string, success?: Done) => call(success, [url, '']),
    notify: (title: string, text: string, opens: string) => void notify(title, text, opens),
    clearAllNotification: () => void clearNotices(),

    // This office has none of these.
    clearRemoteConversationMessages: notSupported,
    getUploadMediaUrl: notSupported,
    getConversationFiles: notSupported,
    getMyFiles: notSupported,
    deleteFileRecord: notSupported,
    searchFiles: notSupported,
    searchMyFiles: notSupported,
    joinChatroom: notSupported,
    quitChatroom: notSupported,
    getChatroomInfo: notSupported,
    getChatroomMemberInfo: notSupported,
    getChannelInfo: (_id: string, _refresh: boolean) => '',
    createChannel: notSupported,
    modifyChannelInfo: notSupported,
    searchChannel: notSupported,
    isListenedChannel: (_id: string) => false,
    listenChannel: notSupported,
    // An empty list as JSON text, like the other lists; `notSupported` would return nothing that
    // could be parsed.
    getMyChannels: () => '[]',
    getListenedChannels: () => '[]',
    destoryChannel: notSupported,
    getAuthCode: notSupported,
    configApplication: notSupported,
    // `notSupported` calls its last argument, which here would be the boolean `_advanced`; so
    // `fail` is picked out and passed alone.
    sendConferenceRequest: (
      _session: string,
      _room: unknown,
      _name: unknown,
      _data: unknown,
      _success?: Done,
      fail?: Done,
      _advanced?: boolean,
    ) => notSupported(fail),
  }
}

export type MessagingPlugin = ReturnType<typeof createPlugin>
