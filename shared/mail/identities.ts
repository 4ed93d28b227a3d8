import type { MailAddress } from './mail.ts'

export interface IdentityCreateAction {
  name: string
  email: string
}

/** What of a sender can be changed; the lists are null when empty. */
export interface IdentityValues {
  name: string
  textSignature: string
  htmlSignature?: string
  replyTo?: MailAddress[] | null
  bcc?: MailAddress[] | null
}

/** Fields that are left out stay as they are. */
export interface IdentitySaveAction extends IdentityValues {
  id: string
  /** As the user was shown them, for each field that changes. */
  expected: IdentityValues
}

export interface IdentityActionResult {
  id: string
  unchanged?: true
}
