import type { EventSummary } from '../../shared/calendar/calendar.ts'
import type { MailMessage } from '../api/message.ts'
import type { ClickedReminder } from '../api/reminder-notices.ts'
import type { LiveSource, MailSource } from '../api/source.ts'
import type { MailtoFields } from '../safe-html/mailto.ts'

/**
 * What workspaces do for each other. Who can do one of these puts it in the workspace's table while it can, and who
 * needs it takes it from there: `useStore(handOvers, ({ write }) => write)`, absent while nobody offers it.
 */
export interface WorkspaceCommands {
  /** Opens the composer on a new message. */
  compose(fields?: Partial<MailtoFields>): void
  composeWithFile(file: File, subject: string, body: string): void
  /** A new message from the account that holds this one. */
  composeFrom(messageId: string, fields: Partial<MailtoFields>): void
  reply(answer: ReplyRequest): void
  /** Goes on with a saved draft. With a source, the id is the one that this account knows. */
  editDraft(id: string, source?: LiveSource): Promise<void>
  /** Whether this draft of the account is leaving; for a while that can still be undone. */
  isBeingSent(id: string, source: MailSource): boolean
  /** Shows a message of the account that new things are made in. */
  openMessage(id: string): void
  /** Shows a contact. With a uid it must still be the card that has it. */
  openContact(accountId: string, id: string, uid?: string): void
  /** Shows an event of that calendar account on its day. */
  openEvent(accountId: string, event: EventSummary): void
  /** Shows what a clicked reminder is about, in the calendars of the sign-in that told of it, which is the shown one. */
  openReminder(reminder: ClickedReminder): void
  /** Each shows all that there is in an account, as when somebody shares it. */
  openCalendars(accountId: string): void
  openContacts(accountId: string): void
  openFiles(accountId: string): void
  /** Begins an event of today with this title. */
  addEvent(title: string): void
  /** Begins a contact for somebody, or shows the one that is there already. */
  addContact(person: { name: string; email: string }): Promise<void>
}

/** A copy goes on with a draft that another program has made. */
export type ReplyMode = 'reply' | 'reply-all' | 'forward' | 'copy'

export interface ReplyRequest {
  mode: ReplyMode
  message: MailMessage
  quick?: QuickReply
}

/** A reply that was begun under the message. */
export interface QuickReply {
  body: string
  /** Send it as soon as it is ready. */
  send: boolean
  /** The composer has taken the text. */
  onTaken(): void
}
