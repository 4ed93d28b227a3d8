/*
 * Offers the command that turns a message into a calendar event, and shows the editor for it. The
 * command is registered with the workspace only while the current source has a writable calendar
 * account. Calling it stores the message, which opens the editor; closing, saving or failing
 * clears the message again.
 */
import { useEffect, useState } from 'react'
import { initialAccount } from '../../api/initial-account.ts'
import type { MailMessage } from '../../api/message.ts'
import type { MailSource } from '../../api/source.ts'
import type { CalendarAccount } from '../../calendar/editor/MailEventEditor.tsx'
import { notifyCalendarChanged } from '../../events/calendar-changed.ts'
import { loadTemporal } from '../../lib/temporal.ts'
import { lazyComponent } from '../../ui/LazyComponent.tsx'
import { accountSource } from '../../workspace/account.ts'
import { useSource, useWorkspace } from '../../workspace/use-workspace.ts'

/**
 * Waits for the Temporal loader as well as the module, so the editor never renders before both are
 * ready.
 */
const MailEventEditor = lazyComponent(async () => {
  const [module] = await Promise.all([import('../../calendar/editor/MailEventEditor.tsx'), loadTemporal()])
  return module.MailEventEditor
}, 'Opening calendar editor…')

/** Provides the command that creates an event from a message, while there is a writable calendar. */
export function AddToCalendar() {
  const { commands, notices } = useWorkspace()
  const source = useSource()
  const isAvailable = writableAccount(source) !== undefined
  const [message, setMessage] = useState<Pick<MailMessage, 'subject' | 'origin'>>()
  // The state setter itself is the command, so calling it with a message opens the editor. The
  // cleanup withdraws the command when the calendar stops being writable or the component
  // unmounts.
  useEffect(() => {
    if (!isAvailable) return
    commands.set({ addEvent: setMessage })
    return () => commands.set({ addEvent: undefined })
  }, [commands, isAvailable])

  if (!message || !isAvailable) return null
  const close = () => setMessage(undefined)
  const closeWithNotice = (notice: string) => {
    close()
    notices.notify(notice)
  }
  const onSaved = () => {
    closeWithNotice('Event saved.')
    notifyCalendarChanged()
  }
  // The account that the message came from, or the current source if the message names no origin
  // or no account is found for it.
  const owner = (message.origin && accountSource(source, message.origin.key)) ?? source
  const ownerId = owner.mode === 'live' ? owner.accountId : undefined
  return (
    <MailEventEditor
      // Assistants put a meeting from their manager's mail into their manager's calendar, if they may.
      accounts={[writableAccount(owner, ownerId), writableAccount(owner), writableAccount(source)]}
      title={message.subject}
      onClose={close}
      onSaved={onSaved}
      onError={closeWithNotice}
    />
  )
}

/**
 * Picks a calendar account that accepts changes, with the preferred one passed on as a hint. Gives
 * undefined if the calendar is missing or read-only, or if no account is chosen.
 */
function writableAccount({ calendar }: MailSource, preferredId?: string): CalendarAccount | undefined {
  if (!calendar?.writable) return undefined
  const accounts = calendar.accounts.filter(({ readOnly }) => !readOnly)
  const account = initialAccount({ accounts, primaryAccountId: calendar.primaryAccountId }, preferredId)
  return account && { source: calendar, account: account.id }
}
