import type { EventEditorView, EventScope } from '../../../shared/calendar/calendar.ts'
import type { CalendarSource, ListedEvent } from '../../api/calendar-source.ts'
import type { CalendarSlot } from '../../lib/calendar-dates.ts'
import { errorMessage } from '../../lib/error-message.ts'
import type { EventMoveDraft } from '../event-move.ts'
import { applyEventMove } from './apply-event-move.ts'
import { formOf, saveAction, targetOf } from './event-form.ts'

/** What the editor begins with. */
interface OpenedEvent {
  view: EventEditorView
  /** Where it was dragged, to be looked at before it is saved. */
  moved?: CalendarSlot
  /** Why it was not moved. */
  error?: string
  /** The move is saved, and there is nothing left to look at. */
  saved?: true
}

const moves = new WeakMap<EventMoveDraft, Promise<OpenedEvent>>()

/** Each drag is carried out once, however often the page asks. */
export function openMovedEvent(
  source: CalendarSource,
  account: string,
  scope: EventScope,
  move: EventMoveDraft,
): Promise<OpenedEvent> {
  const known = moves.get(move)
  if (known) return known
  const opening = carryOut(source, account, scope, move)
  moves.set(move, opening)
  // What could not even be read may be tried again.
  opening.catch(() => moves.delete(move))
  return opening
}

async function carryOut(
  source: CalendarSource,
  account: string,
  scope: EventScope,
  move: EventMoveDraft,
): Promise<OpenedEvent> {
  const view = await source.editor(account, move.original satisfies ListedEvent, scope)
  let moved: CalendarSlot | undefined
  try {
    moved = applyEventMove(view, move)
    // Others are concerned, or other dates.
    if (view.recurring || view.scheduled) return { view, moved }
    const form = formOf(view, move.zone)
    const times = { ...moved, timeZone: view.fields.timeZone }
    const {
      description: _,
      locations: __,
      ...action
    } = saveAction(targetOf(view), { ...form, ...times }, form, view.fields)
    await source.save(account, { ...action, timeOnly: true })
    return { view, saved: true }
  } catch (error) {
    return { view, moved, error: errorMessage(error, 'The event could not be saved.') }
  }
}
