/*
 * Turns a stored sender into the strings that its form edits, and an edited form back into a save
 * request. `formOf` provides both the starting values and the basis for comparison, so an address
 * list counts as changed only when its text differs.
 */
import type { IdentitySaveAction } from '../../../shared/mail/identities.ts'
import type { SenderIdentity } from '../../../shared/mail/mail.ts'
import { addressListText } from '../../../shared/mail/mail-address.ts'
import { changedFields } from '../../ui/use-form.ts'
import { parseAddressList } from '../sender.ts'

/** The form of a sender. Addresses are separated by commas. */
interface SenderForm {
  name: string
  replyTo: string
  bcc: string
  textSignature: string
  htmlSignature: string
}

/**
 * Shown while no sender is selected. Empty strings rather than undefined keep React's inputs
 * controlled.
 */
export const EMPTY_FORM: SenderForm = { name: '', replyTo: '', bcc: '', textSignature: '', htmlSignature: '' }

export function formOf({ name, replyTo, bcc, textSignature, htmlSignature }: SenderIdentity): SenderForm {
  return { name, replyTo: addressListText(replyTo), bcc: addressListText(bcc), textSignature, htmlSignature }
}

/** Includes only what has changed, so that a field isn't overwritten just because it was shown. */
export function saveActionOf(identity: SenderIdentity, form: SenderForm): IdentitySaveAction {
  // These are the old values, which go out as `expected` beside the new ones. After renaming Mira
  // to Mira K, `name` is `'Mira K'` and `expected.name` is `'Mira'`.
  const { id, name, textSignature, htmlSignature, replyTo, bcc } = identity
  const changed = changedFields(formOf(identity), form)
  return {
    id,
    name: form.name,
    textSignature: form.textSignature,
    ...(changed.includes('htmlSignature') && { htmlSignature: form.htmlSignature }),
    ...(changed.includes('replyTo') && { replyTo: parseAddressList(form.replyTo) }),
    ...(changed.includes('bcc') && { bcc: parseAddressList(form.bcc) }),
    expected: { name, textSignature, htmlSignature, replyTo, bcc },
  }
}
