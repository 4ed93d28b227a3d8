/** The largest attachment, original message or other file that is read as a whole, in bytes. */
export const ATTACHMENT_LIMIT = 26_214_400
/** The largest number of files that can be attached to a message. */
export const MAX_ATTACHMENTS = 100
