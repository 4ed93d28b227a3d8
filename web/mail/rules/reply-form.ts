import type { AutomaticReplyAction, AutomaticReplySettings } from '../../../shared/mail/automatic-replies.ts'
import { localReplyDate, utcReplyDate } from '../../lib/local-date-time.ts'

/** The automatic reply as the dialog edits it, with times on the clock of the user. */
export interface ReplyForm {
  isEnabled: boolean
  subject: string
  message: string
  start: string
  end: string
  /** The text takes the place of a formatted reply. */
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

/** In bytes, as mail servers count them. */
const LONGEST_SUBJECT = 511
const LONGEST_MESSAGE = 2047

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

/** Whether turning replies on would stop rules that filter mail now. */
export function pausesRules({ active }: AutomaticReplySettings, { isEnabled }: ReplyForm): boolean {
  return isEnabled && active !== null && active.name !== 'vacation'
}

/** What to ask the server for. Throws what the user has to mend first. */
export function replyAction(
  settings: AutomaticReplySettings,
  form: ReplyForm,
  pauseFiltersConfirmed: boolean,
  timeZone: string,
): AutomaticReplyAction {
  const { revision, value: stored } = settings
  const keeps = keepsFormatting(settings, form)
  const value = {
    isEnabled: form.isEnabled,
    subject: changedText(form.subject, stored.subject),
    textBody: keeps ? stored.textBody : changedText(form.message, stored.textBody),
    htmlBody: keeps ? stored.htmlBody : null,
    fromDate: utcReplyDate(form.start, timeZone, stored.fromDate),
    toDate: utcReplyDate(form.end, timeZone, stored.toDate),
  }
  if (value.fromDate && value.toDate && value.toDate <= value.fromDate)
    throw new Error('End time must be after start time.')
  if (value.isEnabled && !value.textBody?.trim() && !value.htmlBody?.trim())
    throw new Error('Add a reply message before enabling automatic replies.')
  if (bytes(value.subject) > LONGEST_SUBJECT || bytes(value.textBody) > LONGEST_MESSAGE)
    throw new Error(
      'Use a shorter subject or reply message. The server allows 511 bytes for the subject and 2,047 bytes for the message.',
    )
  return { revision, bodyMode: keeps ? 'keep' : 'plain', pauseFiltersConfirmed, value }
}

/** What is stored stays as it is, also where it is null. */
function changedText(text: string, stored: string | null): string | null {
  return text === (stored ?? '') ? stored : text || null
}

function bytes(text: string | null): number {
  return new TextEncoder().encode(text ?? '').length
}
