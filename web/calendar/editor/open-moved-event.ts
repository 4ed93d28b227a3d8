import type { EventEditorView, EventScope } from '../../../shared/calendar/calendar.ts'
import type { CalendarSource, ListedEvent } from '../../api/calendar-source.ts'
import type { CalendarSlot } from '../../lib/calendar-dates.ts'
import { errorMessage } from '../../lib/error-message.ts'
import type { EventMoveDraft } from '../event-move.ts'
import { applyEventMove } from './apply-event-move.ts'
import { createSaveAction, toForm, toTarget } from './event-form.ts'

/** A stored event, and the result of moving it. */
interface OpenedEvent {
  view: EventEditorView
  /** The new times, if the user has to confirm them in the editor. */
  movedTimes?: CalendarSlot
  /** Why the event couldn't be moved. */
  error?: string
  /** The move has been saved, so the editor needn't open. */
  isSaved?: true
}

const moves = new WeakMap<EventMoveDraft, Promise<OpenedEvent>>()

/**
 * Saves a moved event, or opens it if the user has to confirm the move. Carries out each move only once, even if the
 * component is mounted again.
 */
export function openMovedEvent(
  source: CalendarSource,
  account: string,
  scope: EventScope,
  move: EventMoveDraft,
): Promise<OpenedEvent> {
  const existing = moves.get(move)
  if (existing) return existing
  const opening = moveEvent(source, account, scope, move)
  moves.set(move, opening)
  // If the event couldn't be loaded, the user can try again.
  opening.catch(() => moves.delete(move))
  return opening
}

async function moveEvent(
  source: CalendarSource,
  account: string,
  scope: EventScope,
  move: EventMoveDraft,
): Promise<OpenedEvent> {
  const view = await source.editor(account, move.original satisfies ListedEvent, scope)
  let movedTimes: CalendarSlot | undefined
  try {
    movedTimes = applyEventMove(view, move)
    // The move affects guests or other occurrences, so the user has to confirm it.
    if (view.recurring || view.scheduled) return { view, movedTimes }
    const form = toForm(view, move.zone)
    const times = { ...movedTimes, timeZone: view.fields.timeZone }
    const {
      description: _,
      locations: __,
      ...action
    } = createSaveAction(toTarget(view), { ...form, ...times }, form, view.fields)
    await source.save(account, { ...action, timeOnly: true })
    return { view, isSaved: true }
  } catch (error) {
    return { view, movedTimes, error: errorMessage(error, 'The event could not be saved.') }
  }
}
