const ended = '登录过期，请重新登录'

/** Codes for which the request wrapper speaks, unless the office has a better text; those of others are the page's to show. */
const codeTexts: Record<number, string> = {
  302: '接口重定向了！',
  400: '参数不正确！',
  401: ended,
  403: '权限不足',
  404: '请求的资源不存在',
  408: '请求超时！',
  409: '系统已存在相同数据！',
  500: '服务器内部错误！',
  501: '服务未实现！',
  502: '网关错误！',
  503: '服务不可用！',
  504: '服务暂时无法访问，请稍后再试！',
  505: 'HTTP版本不受支持!',
  10013: ended,
  70027: '账号已被禁用',
  700027: '登录失败，没有权限',
  700038: ended,
}
/** Somebody else has changed the same field while the form stood open. */
export const changedByOthers = 1009
/** The form was sent before, its answer got lost, and it was changed since. */
export const filedBefore = 1010
export const isEnded = (code: number) => codeTexts[code] === ended
/** A server that fails, or a proxy before it, says nothing of what was done. */
export const isUnclear = (code: number) => code >= 500 && code < 600
/** The office knows better what somebody may not do, or what is gone. */
export const explanationOf = ({ code, msg }: { code: number; msg: string }) =>
  isEnded(code) || isUnclear(code) ? codeTexts[code] : msg || codeTexts[code]
/** Why a page shows nothing: in the office's words, or `true` where another try may help. */
export const refusalOf = (reply: { code: number; msg: string } | undefined) => {
  const { code, msg } = reply ?? { code: 504, msg: '' }
  return code !== 0 && (isEnded(code) || isUnclear(code) || msg || codeTexts[code] || true)
}
export const isExplained = (code: number) => code in codeTexts
