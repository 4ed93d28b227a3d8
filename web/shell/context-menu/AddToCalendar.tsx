import { useEffect, useState } from 'react'
import { accountToShow } from '../../api/account-to-show.ts'
import { tellEventAdded } from '../../events/event-added.ts'
import { loadTemporal } from '../../lib/temporal.ts'
import { lazyPart } from '../../ui/LazyPart.tsx'
import { useSource, useWorkspace } from '../../workspace/use-workspace.ts'

const MailEventEditor = lazyPart(async () => {
  const [part] = await Promise.all([import('../../calendar/editor/MailEventEditor.tsx'), loadTemporal()])
  return part.MailEventEditor
}, 'Opening calendar editor…')

/** Makes events out of messages while there is a calendar that takes them. */
export function AddToCalendar() {
  const { handOvers, notices } = useWorkspace()
  const { calendar } = useSource()
  const writable = calendar?.writable ? calendar.accounts.filter(({ readOnly }) => !readOnly) : []
  const account = accountToShow({ accounts: writable }, calendar?.primaryAccountId)?.id
  const [title, setTitle] = useState<string>()
  useEffect(() => {
    if (!account) return
    handOvers.set({ addEvent: (subject) => setTitle(subject) })
    return () => handOvers.set({ addEvent: undefined })
  }, [handOvers, account])

  if (title === undefined || !calendar || !account) return null
  const close = () => setTitle(undefined)
  const done = (notice: string) => {
    close()
    notices.notify(notice)
  }
  const saved = () => {
    done('Event saved.')
    tellEventAdded()
  }
  return (
    <MailEventEditor source={calendar} account={account} title={title} onClose={close} onSaved={saved} onError={done} />
  )
}
