export const QRCodePrefix = {
  QR_CODE_PREFIX_PC_SESSION: 'quillonchat://pcsession/',
  QR_CODE_PREFIX_USER: 'quillonchat://user/',
  QR_CODE_PREFIX_GROUP: 'quillonchat://group/',
  QR_CODE_PREFIX_CHANNEL: 'quillonchat://channel/',
  QR_CODE_PREFIX_CONFERENCE: 'quillonchat://conference/',
  buildConferenceLink: (conferenceId: string, password?: string) =>
    `${QRCodePrefix.QR_CODE_PREFIX_CONFERENCE}${conferenceId}${password ? `/?pwd=${password}` : ''}`,
}
