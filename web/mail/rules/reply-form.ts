import type { AutomaticReplyAction, AutomaticReplySettings } from '../../../shared/mail/automatic-replies.ts'
import { localReplyDate, utcReplyDate } from '../../lib/local-date-time.ts'

/** The form of the automatic reply, with times in the time zone of the user. */
export interface ReplyForm {
  isEnabled: boolean
  subject: string
  message: string
  start: string
  end: string
  /** Whether the text replaces an existing formatted reply. */
  replacesFormatting: boolean
}

export const EMPTY_REPLY: ReplyForm = {
  isEnabled: false,
  subject: '',
  message: '',
  start: '',
  end: '',
  replacesFormatting: false,
}

/** In bytes, which mail servers count. */
const MAX_SUBJECT_BYTES = 511
const MAX_MESSAGE_BYTES = 2047

export function replyFormOf({ value }: AutomaticReplySettings, timeZone: string): ReplyForm {
  return {
    isEnabled: value.isEnabled,
    subject: value.subject ?? '',
    message: value.textBody ?? '',
    start: localReplyDate(value.fromDate, timeZone),
    end: localReplyDate(value.toDate, timeZone),
    replacesFormatting: false,
  }
}

export function keepsFormatting({ value }: AutomaticReplySettings, { replacesFormatting }: ReplyForm): boolean {
  return Boolean(value.htmlBody) && !replacesFormatting
}

/** Whether enabling replies would pause active filter rules. */
export function pausesRules({ active }: AutomaticReplySettings, { isEnabled }: ReplyForm): boolean {
  return isEnabled && active !== null && active.name !== 'vacation'
}

/** Whether the reply and the active script are the same in both. */
export function isSameReply(one: AutomaticReplySettings, other: AutomaticReplySettings): boolean {
  const [first, second] = [one, other].map(({ value, active }) => JSON.stringify([value, active?.id]))
  return first === second
}

/** Returns the request that saves the form. Throws an error if the input is invalid. */
export function replyAction(
  settings: AutomaticReplySettings,
  form: ReplyForm,
  pauseFiltersConfirmed: boolean,
  timeZone: string,
): AutomaticReplyAction {
  const { revision, value: stored } = settings
  const isFormattedKept = keepsFormatting(settings, form)
  const value = {
    isEnabled: form.isEnabled,
    subject: changedText(form.subject, stored.subject),
    textBody: isFormattedKept ? stored.textBody : changedText(form.message, stored.textBody),
    htmlBody: isFormattedKept ? stored.htmlBody : null,
    fromDate: utcReplyDate(form.start, timeZone, stored.fromDate),
    toDate: utcReplyDate(form.end, timeZone, stored.toDate),
  }
  if (value.fromDate && value.toDate && value.toDate <= value.fromDate)
    throw new Error('End time must be after start time.')
  if (value.isEnabled && value.toDate && Date.parse(value.toDate) <= Date.now())
    throw new Error('The end time has passed, so nobody would get a reply. Change or clear it.')
  if (value.isEnabled && !value.textBody?.trim() && !value.htmlBody?.trim())
    throw new Error('Add a reply message before enabling automatic replies.')
  if (byteCount(value.subject) > MAX_SUBJECT_BYTES || byteCount(value.textBody) > MAX_MESSAGE_BYTES)
    throw new Error(
      'Use a shorter subject or reply message. The server allows 511 bytes for the subject and 2,047 bytes for the message.',
    )
  return { revision, bodyMode: isFormattedKept ? 'keep' : 'plain', pauseFiltersConfirmed, value }
}

/** Keeps the stored value if the text is unchanged, even if that is null instead of an empty text. */
function changedText(text: string, stored: string | null): string | null {
  return text === (stored ?? '') ? stored : text || null
}

function byteCount(text: string | null): number {
  return new TextEncoder().encode(text ?? '').length
}
