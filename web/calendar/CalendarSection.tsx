/*
 * Loads the calendar on demand and keeps it mounted from then on. After the first visit the
 * workspace is only hidden, so its state survives a switch to another section. Commands from other
 * sections become functions that take the calendar store, and they reach the workspace as
 * `pendingCommand`.
 */
import { useState } from 'react'
import { loadTemporal } from '../lib/temporal.ts'
import { lazyComponent } from '../ui/LazyComponent.tsx'
import { workspaceScope } from '../workspace/account.ts'
import { useDeferredCommands } from '../workspace/use-deferred-commands.ts'
import { useSection, useSource } from '../workspace/use-workspace.ts'
import type { WorkspaceCommands } from '../workspace/workspace-commands.ts'
import type { Calendar } from './calendar-store.ts'

const CalendarWorkspace = lazyComponent(async () => {
  // Temporal is loaded along with the module, so the workspace isn't rendered before it is there.
  const [module] = await Promise.all([import('./CalendarWorkspace.tsx'), loadTemporal()])
  return module.CalendarWorkspace
}, 'Loading calendar...')

/** The calendar section. It is mounted when the user or another section first opens it. */
export function CalendarSection() {
  const isVisible = useSection() === 'calendar'
  const source = useSource()
  const scope = workspaceScope(source)
  const pendingCommand = useDeferredCommands(
    'calendar',
    source.calendar?.accounts.length ? source.calendar : undefined,
    createCommands,
  )
  const [wasOpened, setWasOpened] = useState(isVisible)
  // React repeats the render at once when state is set here. The check for `wasOpened` prevents an
  // endless loop.
  if (isVisible && !wasOpened) setWasOpened(true)
  if (!wasOpened) return null
  // Another scope changes the key, which mounts a new workspace with a new store.
  return (
    <div className="calendar-host" hidden={!isVisible}>
      <CalendarWorkspace key={scope || 'demo'} pendingCommand={pendingCommand} />
    </div>
  )
}

const createCommands = (defer: (command: (calendar: Calendar) => void) => void): Partial<WorkspaceCommands> => ({
  openEvent: (accountId, event) => defer((calendar) => calendar.showEvent(accountId, event)),
  openReminder: (reminder) => defer((calendar) => calendar.showReminder(reminder)),
  openCalendars: (accountId) => defer((calendar) => calendar.selectAccount(accountId)),
})
