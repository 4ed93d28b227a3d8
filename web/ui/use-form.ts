import { type ChangeEvent, useState } from 'react'

/** Leaving a form that has changes, and the confirmation for it. */
interface PendingLeave {
  question: string
  /** The label of the button that discards the changes. */
  discard: string
  go(): void
}

type FieldOf<Values, Type> = { [Name in keyof Values]: Values[Name] extends Type ? Name : never }[keyof Values]
type FieldEvent = ChangeEvent<HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement>

/** Form values with the properties for their fields. */
export interface FieldBinding<Values> {
  change(changes: Partial<Values>): void
  /** Returns the properties of a text, date or select field: `<input {...form.text('name')} />`. */
  text(field: FieldOf<Values, string>): { value: string; onChange(event: FieldEvent): void }
  /** Returns the properties of a check box. */
  checkbox(field: FieldOf<Values, boolean>): { checked: boolean; onChange(event: ChangeEvent<HTMLInputElement>): void }
}

export interface FormState<Values> extends FieldBinding<Values> {
  values: Values
  /** The values that the form was filled with. Writes send them along, so that the server can detect conflicts. */
  initialValues: Values
  /** Whether `values` and `initialValues` differ. */
  changed: boolean
  /** Fills the form with new values. */
  reset(values: Values): void
  /** The number of resets. Use it as the key of components that have their own state. */
  resetCount: number
  discard(): void
  /**
   * Calls `go` immediately if there is nothing to lose. Otherwise `DiscardConfirmation` asks first. `hasChanges`
   * overrides whether there are changes.
   */
  leave(go: () => void, prompt: Omit<PendingLeave, 'go'>, hasChanges?: boolean): void
  pendingLeave?: PendingLeave
  keepEditing(): void
}

/** The state of a form. `changes` are applied on top of the initial values. Values are compared as JSON. */
export function useForm<Values extends object>(
  initial: Values | (() => Values),
  changes?: Partial<Values>,
): FormState<Values> {
  const [initialValues, setInitialValues] = useState(initial)
  const [values, setValues] = useState(() => ({ ...initialValues, ...changes }))
  const [resetCount, setResetCount] = useState(0)
  const [pendingLeave, setPendingLeave] = useState<PendingLeave>()

  const keepEditing = () => setPendingLeave(undefined)
  const change = (changes: Partial<Values>) => {
    setValues((current) => ({ ...current, ...changes }))
    keepEditing()
  }
  const reset = (next: Values) => {
    setInitialValues(next)
    setValues(next)
    setResetCount((count) => count + 1)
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
    leave: (go, prompt, hasChanges = changed) => (hasChanges ? setPendingLeave({ ...prompt, go }) : go()),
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

export function changedFields<Values extends object>(initialValues: Values, values: Values): (keyof Values)[] {
  const fields = Object.keys(values) as (keyof Values)[]
  return fields.filter((field) => {
    const [initialValue, value] = [initialValues[field], values[field]]
    return !Object.is(initialValue, value) && JSON.stringify(initialValue) !== JSON.stringify(value)
  })
}
