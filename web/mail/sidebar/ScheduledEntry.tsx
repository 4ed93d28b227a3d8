import { useState } from 'react'
import { lazyPart } from '../../ui/LazyPart.tsx'
import { NavigationEntry } from '../../ui/NavigationEntry.tsx'
import { useSource, useWritingOptions } from '../../workspace/use-workspace.ts'
import { scheduledSources } from '../scheduled/scheduled-sources.ts'

const ScheduledDialog = lazyPart(
  () => import('../scheduled/ScheduledDialog.tsx').then((module) => module.ScheduledDialog),
  'Opening scheduled mail...',
)

/** Opens the messages that the mail server holds for later. */
export function ScheduledEntry() {
  const sending = useWritingOptions()?.sendingEnabled === true
  const offered = scheduledSources(useSource()).length > 0 && sending
  const [open, setOpen] = useState(false)
  if (!offered) return null
  return (
    <>
      <NavigationEntry icon="clock-3" name="Scheduled" onOpen={() => setOpen(true)} />
      {open && <ScheduledDialog onClose={() => setOpen(false)} />}
    </>
  )
}
