import { Confirmation } from './Confirmation.tsx'
import type { FormState } from './use-form.ts'

interface LeaveQuestionProps {
  form: Pick<FormState<unknown>, 'leaving' | 'keepEditing'>
  disabled?: boolean
}

/** Stands between a changed form and the way out of it. */
export function DiscardConfirmation({ form: { leaving, keepEditing }, disabled }: LeaveQuestionProps) {
  if (!leaving) return null
  const leave = () => {
    keepEditing()
    leaving.go()
  }
  return (
    <Confirmation label="Unsaved changes" question={leaving.question}>
      <button type="button" disabled={disabled} onClick={keepEditing}>
        Keep editing
      </button>
      <button type="button" className="danger" disabled={disabled} onClick={leave}>
        {leaving.discard}
      </button>
    </Confirmation>
  )
}
