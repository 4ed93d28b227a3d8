/*
 * Files the loaded events and tasks under their days and keeps flat lists of them as well. A
 * filter is built from the calendars and the choice to show completed tasks, then applied to each
 * window's page while its items are spread over the days. A window without a page adds nothing.
 * The flat lists are free of duplicates by id, and each day's list is sorted in place once all
 * windows have been read.
 */
import type { CalendarItem, EventSummary, TaskSummary } from '../../../shared/calendar/calendar.ts'
import { isCalendarVisible } from '../../events/calendar-rights.ts'
import { dateOf } from '../../lib/calendar-dates.ts'
import { daysCoveredByEvent, eventTiming } from '../../lib/event-timing.ts'
import type { EventWindow } from './event-windows.ts'

export interface ItemFilter {
  event(event: EventSummary): boolean
  task(task: TaskSummary): boolean
}

/** The events and tasks of each day, all-day events first. */
export interface DayIndex {
  events: Map<string, EventSummary[]>
  tasks: Map<string, TaskSummary[]>
  /** All events that are shown, without duplicates. */
  allEvents: EventSummary[]
  allTasks: TaskSummary[]
  /** Events with an invalid date or time zone. */
  undatedEvents: EventSummary[]
  undatedTasks: TaskSummary[]
}

/**
 * Hides the entries of invisible calendars. If a calendar is selected, nothing is hidden, because the server returns
 * only entries of that calendar.
 */
export function itemFilter(calendars: CalendarItem[], calendarId: string, showCompleted: boolean): ItemFilter {
  const visible = new Set(calendars.filter(isCalendarVisible).map(({ id }) => id))
  const event = ({ calendarIds }: EventSummary) => calendarId !== '' || calendarIds.some((id) => visible.has(id))
  const isClosed = ({ progress }: TaskSummary) => progress === 'completed' || progress === 'cancelled'
  // Tasks follow the same calendar rule as events. Closed ones stay hidden without
  // `showCompleted`, even if a calendar is selected.
  return { event, task: (task) => event(task) && (showCompleted || !isClosed(task)) }
}

export function indexDays(windows: EventWindow[], filter: ItemFilter, zone: string): DayIndex {
  const events = new Map<string, EventSummary>()
  const tasks = new Map<string, TaskSummary>()
  const index: DayIndex = {
    events: new Map(),
    tasks: new Map(),
    allEvents: [],
    allTasks: [],
    undatedEvents: [],
    undatedTasks: [],
  }
  for (const { after, before, page } of windows) {
    for (const event of page?.items.filter(filter.event) ?? []) {
      // An event that is in two windows keeps its first position, but the later copy replaces the
      // earlier one.
      events.set(event.id, event)
      for (const day of daysCoveredByEvent(event, zone, after, before)) addToDay(index.events, day, event)
    }
    for (const task of page?.tasks.filter(filter.task) ?? []) {
      tasks.set(task.id, task)
      const day = eventTiming(task, zone)?.firstDay
      // The end is exclusive: if one window ends and the next starts on 17 May, a task of that day
      // is filed only by the second. A task outside the window still gets into `allTasks`.
      if (day && day >= dateOf(after) && day < dateOf(before)) addToDay(index.tasks, day, task)
    }
  }
  for (const items of [...index.events.values(), ...index.tasks.values()]) sortByTime(items, zone)
  index.allEvents = [...events.values()]
  index.allTasks = [...tasks.values()]
  index.undatedEvents = index.allEvents.filter((event) => !eventTiming(event, zone))
  index.undatedTasks = index.allTasks.filter((task) => !eventTiming(task, zone))
  return index
}

function addToDay<Item>(days: Map<string, Item[]>, day: string, item: Item): void {
  const items = days.get(day)
  if (items) items.push(item)
  else days.set(day, [item])
}

function sortByTime(items: EventSummary[], zone: string): void {
  if (items.length < 2) return
  // Each key is computed once, not in every comparison. The leading 0 or 1 decides before the
  // start does, so items without a time precede all others.
  const sortKeys = new Map(
    items.map((item) => [item, `${item.showWithoutTime ? 0 : 1}${eventTiming(item, zone)?.start.toString()}`]),
  )
  items.sort((a, b) => (sortKeys.get(a)! < sortKeys.get(b)! ? -1 : sortKeys.get(a)! > sortKeys.get(b)! ? 1 : 0))
}
