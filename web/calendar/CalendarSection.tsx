import { useState } from 'react'
import { loadTemporal } from '../lib/temporal.ts'
import { lazyComponent } from '../ui/LazyComponent.tsx'
import { workspaceScope } from '../workspace/account.ts'
import type { WorkspaceCommands } from '../workspace/workspace-commands.ts'
import { useDeferredCommands } from '../workspace/use-deferred-commands.ts'
import { useSection, useSource } from '../workspace/use-workspace.ts'
import type { Calendar } from './calendar-store.ts'

const CalendarWorkspace = lazyComponent(async () => {
  const [part] = await Promise.all([import('./CalendarWorkspace.tsx'), loadTemporal()])
  return part.CalendarWorkspace
}, 'Loading calendar...')

/** The calendar: there from the first visit on, and for other workspaces that want an event shown. */
export function CalendarSection() {
  const shown = useSection() === 'calendar'
  const source = useSource()
  const scope = workspaceScope(source)
  const wanted = useDeferredCommands('calendar', source.calendar?.accounts.length ? source.calendar : undefined, offers)
  const [visited, setVisited] = useState(shown)
  if (shown && !visited) setVisited(true)
  if (!visited) return null
  return (
    <div className="calendar-host" hidden={!shown}>
      <CalendarWorkspace key={scope || 'demo'} wanted={wanted} />
    </div>
  )
}

const offers = (want: (wish: (calendar: Calendar) => void) => void): Partial<WorkspaceCommands> => ({
  openEvent: (accountId, event) => want((shown) => shown.showEvent(accountId, event)),
  openReminder: (reminder) => want((shown) => shown.showReminder(reminder)),
  openCalendars: (accountId) => want((shown) => shown.showAccount(accountId)),
})
