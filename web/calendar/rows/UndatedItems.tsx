/*
 * Lists the items that the day index could not place on a day, tasks first, reusing the rows of
 * the normal day lists.
 */
import type { DayIndex } from '../loading/day-index.ts'
import { EventRow } from './EventRow.tsx'
import { TaskRows } from './TaskRows.tsx'
import './undated-items.css'

/** Events and tasks with an invalid date or time zone. */
export function UndatedItems({ index: { undatedEvents, undatedTasks } }: { index: DayIndex }) {
  // Each section appears only if it has items. The events get no `day`, since they belong to no
  // day's list.
  return (
    <>
      {undatedTasks.length > 0 && (
        <section className="calendar-undated">
          <h2>Task dates unavailable</h2>
          <TaskRows tasks={undatedTasks} />
        </section>
      )}
      {undatedEvents.length > 0 && (
        <section className="calendar-undated">
          <h2>Time unavailable</h2>
          <p>These events have a date or time zone that could not be displayed.</p>
          {undatedEvents.map((event) => (
            <EventRow key={event.id} event={event} />
          ))}
        </section>
      )}
    </>
  )
}
