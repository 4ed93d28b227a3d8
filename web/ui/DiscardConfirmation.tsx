/*
 * Shows a question with two buttons while a form has a pending leave, and renders nothing
 * otherwise.
 */
import { Confirmation } from './Confirmation.tsx'
import type { FormState } from './use-form.ts'

interface LeaveQuestionProps {
  form: Pick<FormState<unknown>, 'pendingLeave' | 'keepEditing'>
  disabled?: boolean
}

/** Asks whether to discard the changes before the user leaves a form. */
export function DiscardConfirmation({ form: { pendingLeave, keepEditing }, disabled }: LeaveQuestionProps) {
  if (!pendingLeave) return null
  const leave = () => {
    // Ends the question before leaving. This render still holds its own pendingLeave, so go() can
    // be called after that.
    keepEditing()
    pendingLeave.go()
  }
  return (
    <Confirmation label="Unsaved changes" question={pendingLeave.question}>
      <button type="button" disabled={disabled} onClick={keepEditing}>
        Keep editing
      </button>
      <button type="button" className="danger" disabled={disabled} onClick={leave}>
        {pendingLeave.discard}
      </button>
    </Confirmation>
  )
}
