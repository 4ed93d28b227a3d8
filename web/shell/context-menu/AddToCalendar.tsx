import { useEffect, useState } from 'react'
import { initialAccount } from '../../api/initial-account.ts'
import { notifyCalendarChanged } from '../../events/calendar-changed.ts'
import { loadTemporal } from '../../lib/temporal.ts'
import { lazyComponent } from '../../ui/LazyComponent.tsx'
import { useSource, useWorkspace } from '../../workspace/use-workspace.ts'

const MailEventEditor = lazyComponent(async () => {
  const [module] = await Promise.all([import('../../calendar/editor/MailEventEditor.tsx'), loadTemporal()])
  return module.MailEventEditor
}, 'Opening calendar editor…')

/** Provides the command that creates an event from a message, while there is a writable calendar. */
export function AddToCalendar() {
  const { commands, notices } = useWorkspace()
  const { calendar } = useSource()
  const writableAccounts = calendar?.writable ? calendar.accounts.filter(({ readOnly }) => !readOnly) : []
  const account = initialAccount({ accounts: writableAccounts }, calendar?.primaryAccountId)?.id
  const [title, setTitle] = useState<string>()
  useEffect(() => {
    if (!account) return
    commands.set({ addEvent: (subject) => setTitle(subject) })
    return () => commands.set({ addEvent: undefined })
  }, [commands, account])

  if (title === undefined || !calendar || !account) return null
  const close = () => setTitle(undefined)
  const closeWithNotice = (notice: string) => {
    close()
    notices.notify(notice)
  }
  const onSaved = () => {
    closeWithNotice('Event saved.')
    notifyCalendarChanged()
  }
  return (
    <MailEventEditor
      source={calendar}
      account={account}
      title={title}
      onClose={close}
      onSaved={onSaved}
      onError={closeWithNotice}
    />
  )
}
