/** Most bytes of an attachment, an original message or a whole file. */
export const ATTACHMENT_LIMIT = 26_214_400
