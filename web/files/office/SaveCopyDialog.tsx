import { useId, useState } from 'react'
import { Alert } from '../../ui/Alert.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { Field } from '../../ui/Field.tsx'
import { Form } from '../../ui/Form.tsx'
import { isUsualName, splitEnding } from '../file-names.ts'

interface SaveCopyDialogProps {
  /** The name of what is copied. */
  title: string
  onSave(name: string): void
  onClose(): void
}

/** Asks under which name the editor is to save a copy. */
export function SaveCopyDialog({ title, onSave, onClose }: SaveCopyDialogProps) {
  const [name, setName] = useState(() => splitEnding(title).join(' copy'))
  const formId = useId()
  const chosen = name.trim().normalize()
  const isValid = isUsualName(chosen)
  return (
    <Dialog
      title="Save a copy"
      closeLabel="Close without a copy"
      onClose={onClose}
      footer={
        <>
          <button type="button" onClick={onClose}>
            Cancel
          </button>
          <button type="submit" form={formId} className="primary" disabled={!isValid}>
            Save copy
          </button>
        </>
      }
    >
      <p>Create a separate file in the same folder. Keep the extension to preserve its format.</p>
      <Form id={formId} onSubmit={() => isValid && onSave(chosen)}>
        <Field label="File name">
          <input
            type="text"
            data-autofocus
            maxLength={255}
            dir="auto"
            value={name}
            onFocus={({ target }) => target.select()}
            onChange={(event) => setName(event.target.value)}
          />
        </Field>
      </Form>
      {!isValid && <Alert>Enter a file name without slashes, up to 255 bytes.</Alert>}
    </Dialog>
  )
}
