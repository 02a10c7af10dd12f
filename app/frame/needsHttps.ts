/** Over plain http browsers give neither sound, picture nor place, whatever their settings say. */
export const needsHttps = (device: string) =>
  isSecureContext ? undefined : `使用${device}需从https开头的网址打开，请联系管理员`
