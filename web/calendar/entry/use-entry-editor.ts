import { useState } from 'react'
import type { EventActionResult } from '../../../shared/calendar/calendar.ts'
import { UnconfirmedWrite, isClientErrorExcept } from '../../api/unconfirmed-write.ts'
import { ApiError } from '../../api/request.ts'
import { type FormState, useForm } from '../../ui/use-form.ts'
import { useTask } from '../../ui/use-task.ts'

interface EntryEditorOptions<View, Values, Action> {
  /** The stored entry as the form was filled from it; absent for a new one. */
  opened?: View
  initial: Values
  /** What is different from the start. */
  changes?: Partial<Values>
  /** What went wrong before the form was there. */
  refusal?: string
  /** Says by its code that nobody knows whether a write has happened. */
  uncertain: string
  /** Says by its code that the entry was saved, but not as it was sent. */
  altered?: string
  /** What to tell when the server gives no reason. */
  failures: { load: string; save: string }
  formOf(view: View): Values
  /** A new entry is read only once it is stored, or may be. */
  read(): Promise<View>
  write(action: Action): Promise<EventActionResult>
}

export interface EntryEditor<View, Values, Action> {
  view?: View
  /** Another revision of the same entry, which the form still fits. */
  setView(view: View): void
  form: FormState<Values>
  busy: boolean
  error: string
  /** Nobody knows yet whether it was saved: until then the form stays as it was sent. */
  isOpen: boolean
  save(action: Action, saved: (id: string) => void | Promise<void>): Promise<unknown>
  remove(action: Action, removed: (id: string) => void): Promise<unknown>
  /** Fills the form anew from what is stored now. Absent for a new entry of which nothing is. */
  reload?(): Promise<unknown>
}

/** An event or a task in a form, written back only while it is still what the form was filled from. */
export function useEntryEditor<View, Values extends object, Action>(
  options: EntryEditorOptions<View, Values, Action>,
): EntryEditor<View, Values, Action> {
  const { opened, initial, changes, refusal, uncertain, altered, failures, formOf, read, write } = options
  const [view, setView] = useState(opened)
  const [isStored, setStored] = useState(opened !== undefined)
  const form = useForm(initial, changes)
  const { busy, error, run } = useTask(refusal)
  const [attempt] = useState(() => new UnconfirmedWrite<Action, EventActionResult>(isClientErrorExcept(uncertain)))
  const send = (action: Action) =>
    write(action).catch((failure: unknown) => {
      if (failure instanceof ApiError && [uncertain, altered].includes(failure.code)) setStored(true)
      throw failure
    })
  return {
    view,
    setView,
    form,
    busy,
    error,
    isOpen: attempt.request !== undefined,
    save: (action, saved) => run(async () => saved((await attempt.send(action, send)).id), failures.save),
    // Never sent again in place of something else.
    remove: (action, removed) => run(async () => removed((await write(action)).id), failures.save),
    reload: isStored
      ? () =>
          run(async () => {
            const next = await read()
            attempt.forget()
            setView(next)
            form.reset(formOf(next))
          }, failures.load)
      : undefined,
  }
}
