import { useState } from 'react'
import { lazyComponent } from '../../ui/LazyComponent.tsx'
import { NavigationEntry } from '../../ui/NavigationEntry.tsx'
import { useSource, useWritingOptions } from '../../workspace/use-workspace.ts'
import { scheduledSources } from '../scheduled/scheduled-sources.ts'

const ScheduledDialog = lazyComponent(
  () => import('../scheduled/ScheduledDialog.tsx').then((module) => module.ScheduledDialog),
  'Opening scheduled mail...',
)

/** Opens the list of scheduled messages. */
export function ScheduledEntry() {
  const sending = useWritingOptions()?.sendingEnabled === true
  const isAvailable = scheduledSources(useSource()).length > 0 && sending
  const [open, setOpen] = useState(false)
  if (!isAvailable) return null
  return (
    <>
      <NavigationEntry icon="clock-3" name="Scheduled" onOpen={() => setOpen(true)} />
      {open && <ScheduledDialog onClose={() => setOpen(false)} />}
    </>
  )
}
