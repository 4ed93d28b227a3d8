import { useState } from 'react'
import type { EventActionResult } from '../../../shared/calendar/calendar.ts'
import { ApiError } from '../../api/request.ts'
import { isClientErrorExcept, UnconfirmedWrite } from '../../api/unconfirmed-write.ts'
import { type FormState, useForm } from '../../ui/use-form.ts'
import { useTask } from '../../ui/use-task.ts'

interface EntryEditorOptions<View, Values, Action> {
  /** The stored entry that the form was filled with. Undefined for a new entry. */
  initialView?: View
  initialValues: Values
  /** Changes that the form contains from the start. */
  initialChanges?: Partial<Values>
  /** An error that occurred before the form opened. */
  initialError?: string
  /** The error code for a write whose outcome is unknown. */
  unconfirmedCode: string
  /** The error code for an entry that was saved, but not exactly as it was sent. */
  alteredCode?: string
  /** Messages for errors that the server doesn't explain. */
  errorTexts: { load: string; save: string }
  toForm(view: View): Values
  /** Loads the stored entry. Called for a new entry only if it may have been saved. */
  read(): Promise<View>
  write(action: Action): Promise<EventActionResult>
}

export interface EntryEditor<View, Values, Action> {
  view?: View
  /** Accepts a newer revision of the entry that still matches the form. */
  setView(view: View): void
  form: FormState<Values>
  busy: boolean
  error: string
  /** Whether the outcome of a save is unknown. Until it is known, the form must not be changed. */
  isUnconfirmed: boolean
  save(action: Action, onSaved: (id: string) => void | Promise<void>): Promise<unknown>
  remove(action: Action, onRemoved: (id: string) => void): Promise<unknown>
  /** Fills the form with the stored entry again. Undefined if a new entry can't have been saved. */
  reload?(): Promise<unknown>
}

/**
 * The state of an event or task editor. The server accepts a change only if the entry is still the one that the form
 * was filled with.
 */
export function useEntryEditor<View, Values extends object, Action>(
  options: EntryEditorOptions<View, Values, Action>,
): EntryEditor<View, Values, Action> {
  const {
    initialView,
    initialValues,
    initialChanges,
    initialError,
    unconfirmedCode,
    alteredCode,
    errorTexts,
    toForm,
    read,
    write,
  } = options
  const [view, setView] = useState(initialView)
  const [hasStoredView, setHasStoredView] = useState(initialView !== undefined)
  const form = useForm(initialValues, initialChanges)
  const { busy, error, run } = useTask(initialError)
  const [unconfirmedWrite] = useState(
    () => new UnconfirmedWrite<Action, EventActionResult>(isClientErrorExcept(unconfirmedCode)),
  )
  const send = (action: Action) =>
    write(action).catch((error: unknown) => {
      if (error instanceof ApiError && [unconfirmedCode, alteredCode].includes(error.code)) setHasStoredView(true)
      throw error
    })
  return {
    view,
    setView,
    form,
    busy,
    error,
    isUnconfirmed: unconfirmedWrite.request !== undefined,
    save: (action, onSaved) =>
      run(async () => onSaved((await unconfirmedWrite.send(action, send)).id), errorTexts.save),
    // Not through `unconfirmedWrite`, which might repeat an earlier save instead of deleting the entry.
    remove: (action, onRemoved) => run(async () => onRemoved((await write(action)).id), errorTexts.save),
    reload: hasStoredView
      ? () =>
          run(async () => {
            const view = await read()
            unconfirmedWrite.forget()
            setView(view)
            form.reset(toForm(view))
          }, errorTexts.load)
      : undefined,
  }
}
