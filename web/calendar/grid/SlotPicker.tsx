import { type KeyboardEvent, type MouseEvent, useRef, useState } from 'react'
import { formatLongDate } from '../../lib/calendar-dates.ts'
import { formatTimeOfDay } from '../../lib/event-timing.ts'
import { useCalendar } from '../use-calendar.ts'

/** Minutes after midnight, and how many it lasts. */
interface Slot {
  start: number
  duration: number
}

const DAY = 1440
const HOUR = 60
const HALF_HOUR = 30
const LAST = DAY - HALF_HOUR
const MORNING = 540

/** The empty space of a day: a click there begins a new event. */
export function SlotPicker({ day }: { day: string }) {
  const calendar = useCalendar()
  const [{ start, duration }, setSlot] = useState<Slot>({ start: MORNING, duration: HOUR })
  const highlight = useRef<HTMLSpanElement>(null)
  const time = formatTimeOfDay(start)
  const choose = (slot: Slot) => {
    if (slot.start !== start || slot.duration !== duration) setSlot(slot)
  }
  const create = (event: MouseEvent) => {
    const slot = event.detail ? { start: startAt(event), duration: HOUR } : { start, duration }
    calendar.openDialog({ kind: 'edit-event', date: day, minutes: slot.start, duration: slot.duration })
  }
  const keyDown = (event: KeyboardEvent) => {
    const slot = slotAfterKey(event, { start, duration })
    if (!slot) return
    event.preventDefault()
    choose(slot)
    requestAnimationFrame(() => highlight.current?.scrollIntoView({ block: 'nearest', inline: 'nearest' }))
  }
  return (
    <button
      type="button"
      className="slot-picker"
      aria-label={`Create event on ${formatLongDate(day)} at ${time}. Use Up and Down to choose a half-hour, Shift with arrows to change duration, then Enter.`}
      onMouseMove={(event) => event.buttons || choose({ start: startAt(event), duration: HOUR })}
      onClick={create}
      onKeyDown={keyDown}
    >
      <span ref={highlight} className="new-slot" style={{ top: start, height: duration }}>
        + {time} · {duration} min
      </span>
    </button>
  )
}

function startAt({ clientY, currentTarget }: MouseEvent): number {
  const { top, height } = currentTarget.getBoundingClientRect()
  return within(0, Math.floor(((clientY - top) / height) * (DAY / HALF_HOUR)) * HALF_HOUR, LAST)
}

function slotAfterKey({ key, shiftKey }: KeyboardEvent, { start, duration }: Slot): Slot | undefined {
  if (key === 'Home') return { start: 0, duration: HOUR }
  if (key === 'End') return { start: LAST, duration: HOUR }
  const step = { ArrowUp: -HALF_HOUR, ArrowDown: HALF_HOUR }[key]
  if (!step) return undefined
  if (shiftKey) return { start, duration: within(HALF_HOUR, duration + step, DAY - start) }
  return { start: within(0, start + step, LAST), duration: HOUR }
}

function within(least: number, value: number, most: number): number {
  return Math.min(most, Math.max(least, value))
}
