import type { MailAddress } from './mail.ts'

export interface IdentityCreateAction {
  name: string
  email: string
}

/** The settings of a sender. Empty lists are null. */
export interface IdentityValues {
  name: string
  textSignature: string
  htmlSignature?: string
  replyTo?: MailAddress[] | null
  bcc?: MailAddress[] | null
}

/** Missing fields aren't changed. */
export interface IdentitySaveAction extends IdentityValues {
  id: string
  /** The previous value of each field that changes, as the user has seen it. */
  expected: IdentityValues
}

export interface IdentityActionResult {
  id: string
  unchanged?: true
}
