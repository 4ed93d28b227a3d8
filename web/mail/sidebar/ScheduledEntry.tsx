/*
 * Shows the entry for scheduled mail, which opens a dialog, only if at least one source offers
 * scheduling.
 */
import { useState } from 'react'
import { lazyComponent } from '../../ui/LazyComponent.tsx'
import { NavigationEntry } from '../../ui/NavigationEntry.tsx'
import { useSource, useWritingOptions } from '../../workspace/use-workspace.ts'
import { scheduledSources } from '../scheduled/scheduled-sources.ts'

/**
 * The code of the dialog is loaded on first use, with this text shown in the meantime.
 */
const ScheduledDialog = lazyComponent(
  () => import('../scheduled/ScheduledDialog.tsx').then((module) => module.ScheduledDialog),
  'Opening scheduled mail...',
)

/** Opens the list of scheduled messages. */
export function ScheduledEntry() {
  // Writing options that haven't loaded yet count as sending being disabled.
  const canSend = useWritingOptions()?.sendingEnabled === true
  const isAvailable = scheduledSources(useSource(), canSend).length > 0
  const [open, setOpen] = useState(false)
  if (!isAvailable) return null
  return (
    <>
      <NavigationEntry icon="clock-3" name="Scheduled" onOpen={() => setOpen(true)} />
      {open && <ScheduledDialog onClose={() => setOpen(false)} />}
    </>
  )
}
