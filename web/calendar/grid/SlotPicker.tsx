/*
 * Lets the user pick a start and duration within a day and opens the editor for a new event there.
 * Mouse moves and keys both update one slot, which positions the highlight and is announced after
 * the first handled key. A click with the mouse takes its start from the pointer, while Enter uses
 * the highlighted slot.
 */
import { type KeyboardEvent, type MouseEvent, useRef, useState } from 'react'
import { formatLongDate } from '../../lib/calendar-dates.ts'
import { formatTimeOfDay } from '../../lib/event-timing.ts'
import { useCalendar } from '../use-calendar.ts'

/** In minutes. `start` is counted from midnight. */
interface Slot {
  start: number
  duration: number
}

const MINUTES_PER_DAY = 1440
const HOUR = 60
const HALF_HOUR = 30
/**
 * 1410, or 23:30, the last half-hour of the day.
 */
const LAST_START = MINUTES_PER_DAY - HALF_HOUR
const DEFAULT_START = 540

/** The empty space of a day. Clicking it creates an event. */
export function SlotPicker({ day }: { day: string }) {
  const calendar = useCalendar()
  const [{ start, duration }, setSlot] = useState<Slot>({ start: DEFAULT_START, duration: HOUR })
  // Few screen readers notice that a button has a new name, and that doesn't include the duration. Before the first key,
  // they would announce the highlight of each day.
  const [isAnnounced, setAnnounced] = useState(false)
  const highlight = useRef<HTMLSpanElement>(null)
  const time = formatTimeOfDay(start)
  const updateSlot = (slot: Slot) => {
    // Each mouse move makes a new object, so comparing the values avoids a render while the
    // pointer stays in the same half-hour.
    if (slot.start !== start || slot.duration !== duration) setSlot(slot)
  }
  const create = (event: MouseEvent) => {
    // `detail` is 0 when the click comes from the keyboard. The pointer position means nothing
    // then.
    const slot = event.detail ? { start: startAt(event), duration: HOUR } : { start, duration }
    calendar.openDialog({ kind: 'edit-event', date: day, minutes: slot.start, duration: slot.duration })
  }
  const keyDown = (event: KeyboardEvent) => {
    const slot = slotAfterKey(event, { start, duration })
    // Other keys keep their default action, so Tab and Enter still work.
    if (!slot) return
    event.preventDefault()
    setAnnounced(true)
    updateSlot(slot)
    // Waits a frame so that the highlight is already at its new place.
    requestAnimationFrame(() => highlight.current?.scrollIntoView({ block: 'nearest', inline: 'nearest' }))
  }
  return (
    <button
      type="button"
      className="slot-picker"
      aria-label={`Create event on ${formatLongDate(day)} at ${time}. Use Up and Down to choose a half-hour, Shift with arrows to change duration, then Enter.`}
      onMouseMove={(event) => event.buttons || updateSlot({ start: startAt(event), duration: HOUR })}
      onClick={create}
      onKeyDown={keyDown}
    >
      <span
        ref={highlight}
        aria-live={isAnnounced ? 'polite' : undefined}
        className="new-slot"
        style={{ top: start, height: duration }}
      >
        + {time} · {duration} min
      </span>
    </button>
  )
}

function startAt({ clientY, currentTarget }: MouseEvent): number {
  const { top, height } = currentTarget.getBoundingClientRect()
  // Rounds down to a half-hour: at 40% of the height, 0.4 × 48 = 19.2 gives 19 × 30 = 570, or
  // 9:30. The bottom edge would give 1440 and is limited to 1410.
  return clamp(0, Math.floor(((clientY - top) / height) * (MINUTES_PER_DAY / HALF_HOUR)) * HALF_HOUR, LAST_START)
}

function slotAfterKey({ key, shiftKey }: KeyboardEvent, { start, duration }: Slot): Slot | undefined {
  if (key === 'Home') return { start: 0, duration: HOUR }
  if (key === 'End') return { start: LAST_START, duration: HOUR }
  const step = { ArrowUp: -HALF_HOUR, ArrowDown: HALF_HOUR }[key]
  if (!step) return undefined
  // The slot can't grow past midnight: from 1380, a duration of 60 stays 60.
  if (shiftKey) return { start, duration: clamp(HALF_HOUR, duration + step, MINUTES_PER_DAY - start) }
  // Moving the start resets the duration to an hour.
  return { start: clamp(0, start + step, LAST_START), duration: HOUR }
}

function clamp(min: number, value: number, max: number): number {
  return Math.min(max, Math.max(min, value))
}
