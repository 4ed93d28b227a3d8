import { useEffect, useState } from 'react'
import { loadTemporal } from '../lib/temporal.ts'
import { lazyPart } from '../ui/LazyPart.tsx'
import { workspaceScope } from '../workspace/account.ts'
import { useSection, useSource, useWorkspace } from '../workspace/use-workspace.ts'
import type { Calendar } from './calendar-store.ts'

const CalendarWorkspace = lazyPart(async () => {
  const [part] = await Promise.all([import('./CalendarWorkspace.tsx'), loadTemporal()])
  return part.CalendarWorkspace
}, 'Loading calendar...')

/** The calendar: there from the first visit on, and for other workspaces that want an event shown. */
export function CalendarSection() {
  const shown = useSection() === 'calendar'
  const scope = workspaceScope(useSource())
  const wanted = useWanted()
  const [visited, setVisited] = useState(shown)
  if (shown && !visited) setVisited(true)
  if (!visited) return null
  return (
    <div className="calendar-host" hidden={!shown}>
      <CalendarWorkspace key={scope || 'demo'} wanted={wanted} />
    </div>
  )
}

type Wanted = (calendar: Calendar) => void

/** What somebody wants shown; the calendar need not be there yet. */
function useWanted(): Wanted | undefined {
  const { handOvers, navigation } = useWorkspace()
  const { calendar } = useSource()
  const [wanted, setWanted] = useState<Wanted>()
  useEffect(() => {
    if (!calendar?.accounts.length) return
    const want = (wish: Wanted) => {
      let open = true
      // Once: the calendar of another account may take the place of this one.
      setWanted(() => (shown: Calendar) => {
        if (open) wish(shown)
        open = false
      })
      navigation.show('calendar')
    }
    handOvers.set({
      openEvent: (accountId, event) => want((shown) => shown.showEvent(accountId, event)),
      openReminder: (reminder) => want((shown) => shown.showReminder(reminder)),
    })
    return () => {
      handOvers.set({ openEvent: undefined, openReminder: undefined })
      setWanted(undefined)
    }
  }, [calendar, handOvers, navigation])
  return wanted
}
