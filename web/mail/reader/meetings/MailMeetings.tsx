/*
 * Shows the meetings of a message together with a choice of calendar account. The outer component
 * finds the account that received the message and renders nothing without a calendar or meeting
 * support. It passes on an empty sender if the message failed authentication, so the cards don't
 * get an address that may be forged. The inner one holds the selected account and shares it with
 * the cards through a context, and the cards report back through `onBusy` when a change starts or
 * ends.
 */
import { useCallback, useMemo, useState } from 'react'
import type { CalendarSource } from '../../../api/calendar-source.ts'
import { initialAccount } from '../../../api/initial-account.ts'
import type { MailMessage } from '../../../api/message.ts'
import { AccountSelect } from '../../../ui/AccountSelect.tsx'
import { accountSource } from '../../../workspace/account.ts'
import { useSource } from '../../../workspace/use-workspace.ts'
import { useMail } from '../../use-mail.ts'
import { MeetingMessageCards } from './MeetingMessageCards.tsx'
import { MeetingContext, type MeetingContextValue } from './meeting-context.ts'
import './meetings.css'

/** The meetings in a message, and what can be done with them in the calendar. */
export function MailMeetings({ message }: { message: MailMessage }) {
  const source = useSource()
  const owner = accountSource(
    source,
    useMail((mail) => mail.imageScope),
  )
  if (!source.meetings || !owner?.calendar) return null
  const { meetings } = source
  return (
    <Meetings
      messageId={message.id}
      sender={message.authentication?.verdict === 'failed' ? '' : message.email}
      meetings={meetings}
      calendar={owner.calendar}
      mailAccountId={owner.accountId}
    />
  )
}

interface MeetingsProps extends Pick<MeetingContextValue, 'messageId' | 'sender' | 'meetings'> {
  /** The calendar of the account that has received the message. */
  calendar: CalendarSource
  mailAccountId: string
}

function Meetings({ messageId, sender, meetings, calendar, mailAccountId }: MeetingsProps) {
  // The initial account is looked up once, on mounting; after that the user's choice stands. It is
  // empty if no account is found.
  const [account, setAccount] = useState(() => initialAccount(calendar, mailAccountId)?.id ?? '')
  // A count and not a flag, as several cards can be busy together: with two changes running, the
  // first to finish leaves 1 and the account select stays disabled.
  const [changes, setChanges] = useState(0)
  const noteResponse = useMail((mail) => mail.noteResponse)
  const onBusy = useCallback(
    (busy: boolean) => {
      // Each call with true needs exactly one with false, or the select stays disabled. The
      // updater form keeps the count out of the dependencies.
      setChanges((running) => running + (busy ? 1 : -1))
      if (busy) noteResponse()
    },
    [noteResponse],
  )
  // Without the memo, each change of the count would give the context a new value and render all
  // its consumers again.
  const context = useMemo(
    () => ({ messageId, sender, meetings, calendar, account, onBusy }),
    [messageId, sender, meetings, calendar, account, onBusy],
  )
  // The cards are keyed by account, so choosing another one discards their state and starts them
  // afresh. The select is locked during a change, so that this can't happen halfway through.
  return (
    <section className="meetings" aria-label="Calendar attachments">
      <AccountSelect
        label="Calendar account"
        ariaLabel="Invitation calendar account"
        accounts={calendar.accounts}
        value={account}
        disabled={changes > 0}
        onChange={setAccount}
      />
      <MeetingContext value={context}>
        <MeetingMessageCards key={account} />
      </MeetingContext>
    </section>
  )
}
