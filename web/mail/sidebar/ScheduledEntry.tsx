import { useState } from 'react'
import { lazyPart } from '../../ui/LazyPart.tsx'
import { useMail } from '../use-mail.ts'
import { NavigationEntry } from './NavigationEntry.tsx'

const ScheduledDialog = lazyPart(
  () => import('../scheduled/ScheduledDialog.tsx').then((module) => module.ScheduledDialog),
  'Opening scheduled mail...',
)

/** Opens the messages that the mail server holds for later. */
export function ScheduledEntry() {
  const offered = useMail((mail) => mail.scheduledSources.length > 0 && mail.writingOptions?.sendingEnabled === true)
  const [open, setOpen] = useState(false)
  if (!offered) return null
  return (
    <>
      <NavigationEntry icon="clock-3" name="Scheduled" onOpen={() => setOpen(true)} />
      {open && <ScheduledDialog onClose={() => setOpen(false)} />}
    </>
  )
}
