import type { EventSummary } from '../../shared/calendar/calendar.ts'
import type { MailMessage } from '../api/message.ts'
import type { ClickedReminder } from '../api/reminder-notices.ts'
import type { LiveSource, MailSource } from '../api/source.ts'
import type { MailtoFields } from '../safe-html/mailto.ts'

/**
 * Commands that sections offer to each other. A section adds its commands to `Workspace.commands` while it is
 * available. Others read them from there: `useStore(commands, ({ compose }) => compose)`. A command is undefined while
 * no section offers it.
 */
export interface WorkspaceCommands {
  /** Opens the composer with a new message. */
  compose(fields?: Partial<MailtoFields>): void
  /**
   * Does the same with an attached file. Returns false if the composer can't open, because another message could not be
   * sent.
   */
  composeWithFile(file: File, subject: string, body: string): Promise<boolean>
  /** Opens the composer with a new message from the account of this message. */
  composeFrom(messageId: string, fields: Partial<MailtoFields>): void
  reply(answer: ReplyRequest): void
  /**
   * Opens a saved draft in the composer. With a source, the id is the one that this account uses. `permanentDraftId`
   * finds the draft even if another device has just saved it again.
   */
  editDraft(id: string, options?: { source?: LiveSource; permanentDraftId?: string }): Promise<void>
  /** Whether this draft is being sent, including the period in which that can be undone. */
  isBeingSent(id: string, source: MailSource): boolean
  /** Shows a message of the default account. */
  openMessage(id: string): void
  /** Shows a contact. If a uid is passed, the contact must still have it. */
  openContact(accountId: string, id: string, uid?: string): void
  /** Shows an event and its day in the calendar. */
  openEvent(accountId: string, event: EventSummary): void
  /**
   * Shows the event or task of a clicked reminder. Only called while the sign-in that the reminder belongs to is
   * selected.
   */
  openReminder(reminder: ClickedReminder): void
  /** Each of these shows all items of an account, for example one that was shared with the user. */
  openCalendars(accountId: string): void
  openContacts(accountId: string): void
  openFiles(accountId: string): void
  /** Opens the form for a new event today with the subject of this message. */
  addEvent(message: Pick<MailMessage, 'subject' | 'origin'>): void
  /** Opens the form for a new contact, or shows the existing one. */
  addContact(person: { name: string; email: string }): Promise<void>
}

/** "copy" continues a draft that was created by another program. */
export type ReplyMode = 'reply' | 'reply-all' | 'forward' | 'copy'

export interface ReplyRequest {
  mode: ReplyMode
  message: MailMessage
  quick?: QuickReply
}

/** A reply that the user has started in the field below the message. */
export interface QuickReply {
  body: string
  /** Whether to send it immediately. */
  send: boolean
  /** Called once the composer contains the text. */
  onTaken(): void
}
