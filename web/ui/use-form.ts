import { type ChangeEvent, useState } from 'react'

/** A way out of a form with changes, and what is asked before it is taken. */
interface PendingLeave {
  question: string
  /** The answer that goes on. */
  discard: string
  go(): void
}

type FieldOf<Values, Type> = { [Name in keyof Values]: Values[Name] extends Type ? Name : never }[keyof Values]
type FieldEvent = ChangeEvent<HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement>

/** Values and the fields that show them. */
export interface FieldBinding<Values> {
  change(changes: Partial<Values>): void
  /** What a text field, a date or a choice needs: `<input {...form.text('name')} />`. */
  text(field: FieldOf<Values, string>): { value: string; onChange(event: FieldEvent): void }
  /** What a check box needs. */
  checkbox(field: FieldOf<Values, boolean>): { checked: boolean; onChange(event: ChangeEvent<HTMLInputElement>): void }
}

export interface FormState<Values> extends FieldBinding<Values> {
  values: Values
  /** As the form was filled in: what a guarded write says that the user saw. */
  initialValues: Values
  /** Whether the two differ. */
  changed: boolean
  /** Fills the form in anew. */
  reset(values: Values): void
  /** Counts how often that happened: the key of a part that keeps a state of its own. */
  resetCount: number
  discard(): void
  /** Goes there at once while nothing is changed, or nothing else `isHeld`; else `LeaveQuestion` asks first. */
  leave(go: () => void, words: Omit<PendingLeave, 'go'>, isHeld?: boolean): void
  pendingLeave?: PendingLeave
  keepEditing(): void
}

/** What the fields of a dialog hold, perhaps with `changes` that were made before it opened. The values are compared as JSON. */
export function useForm<Values extends object>(
  initial: Values | (() => Values),
  changes?: Partial<Values>,
): FormState<Values> {
  const [initialValues, setShown] = useState(initial)
  const [values, setValues] = useState(() => ({ ...initialValues, ...changes }))
  const [resetCount, setFillings] = useState(0)
  const [pendingLeave, setLeaving] = useState<PendingLeave>()

  const keepEditing = () => setLeaving(undefined)
  const change = (changes: Partial<Values>) => {
    setValues((now) => ({ ...now, ...changes }))
    keepEditing()
  }
  const reset = (next: Values) => {
    setShown(next)
    setValues(next)
    setFillings((count) => count + 1)
    keepEditing()
  }
  const changed = changedFields(initialValues, values).length > 0
  return {
    values,
    initialValues,
    changed,
    ...bindFields(values, change),
    reset,
    resetCount,
    discard: () => reset(initialValues),
    leave: (go, words, isHeld = changed) => (isHeld ? setLeaving({ ...words, go }) : go()),
    pendingLeave,
    keepEditing,
  }
}

export function bindFields<Values>(values: Values, change: (changes: Partial<Values>) => void): FieldBinding<Values> {
  return {
    change,
    text: (field) => ({
      value: values[field] as string,
      onChange: ({ target }) => change({ [field]: target.value } as Partial<Values>),
    }),
    checkbox: (field) => ({
      checked: values[field] as boolean,
      onChange: ({ target }) => change({ [field]: target.checked } as Partial<Values>),
    }),
  }
}

export function changedFields<Values extends object>(shown: Values, values: Values): (keyof Values)[] {
  const fields = Object.keys(values) as (keyof Values)[]
  return fields.filter((field) => {
    const [before, now] = [shown[field], values[field]]
    return !Object.is(before, now) && JSON.stringify(before) !== JSON.stringify(now)
  })
}
