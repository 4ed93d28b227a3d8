import { useState } from 'react'
import { loadTemporal } from '../lib/temporal.ts'
import { lazyPart } from '../ui/LazyPart.tsx'
import { workspaceScope } from '../workspace/account.ts'
import { useSection, useSource } from '../workspace/use-workspace.ts'

const CalendarWorkspace = lazyPart(async () => {
  const [part] = await Promise.all([import('./CalendarWorkspace.tsx'), loadTemporal()])
  return part.CalendarWorkspace
}, 'Loading calendar...')

/** The calendar: there from the first visit on. */
export function CalendarSection() {
  const shown = useSection() === 'calendar'
  const scope = workspaceScope(useSource())
  const [visited, setVisited] = useState(shown)
  if (shown && !visited) setVisited(true)
  if (!visited) return null
  return (
    <div className="calendar-host" hidden={!shown}>
      <CalendarWorkspace key={scope || 'demo'} />
    </div>
  )
}
