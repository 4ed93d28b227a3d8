import { useEffect, useState } from 'react'
import type { EventSummary } from '../../shared/calendar.ts'
import { loadTemporal } from '../lib/temporal.ts'
import { lazyPart } from '../ui/LazyPart.tsx'
import { workspaceScope } from '../workspace/account.ts'
import { useSection, useSource, useWorkspace } from '../workspace/use-workspace.ts'
import type { WantedEvent } from './calendar-store.ts'

const CalendarWorkspace = lazyPart(async () => {
  const [part] = await Promise.all([import('./CalendarWorkspace.tsx'), loadTemporal()])
  return part.CalendarWorkspace
}, 'Loading calendar...')

/** The calendar: there from the first visit on, and for other workspaces that want an event shown. */
export function CalendarSection() {
  const shown = useSection() === 'calendar'
  const scope = workspaceScope(useSource())
  const wanted = useWantedEvent()
  const [visited, setVisited] = useState(shown)
  if (shown && !visited) setVisited(true)
  if (!visited) return null
  return (
    <div className="calendar-host" hidden={!shown}>
      <CalendarWorkspace key={scope || 'demo'} wanted={wanted} />
    </div>
  )
}

/** What another workspace wants shown; the calendar need not be there yet. */
function useWantedEvent(): WantedEvent | undefined {
  const { handOvers, navigation } = useWorkspace()
  const { calendar } = useSource()
  const [wanted, setWanted] = useState<WantedEvent>()
  useEffect(() => {
    if (!calendar?.accounts.length) return
    const openEvent = (accountId: string, event: EventSummary) => {
      setWanted({ accountId, event })
      navigation.show('calendar')
    }
    handOvers.set({ openEvent })
    return () => {
      handOvers.set({ openEvent: undefined })
      setWanted(undefined)
    }
  }, [calendar, handOvers, navigation])
  return wanted
}
