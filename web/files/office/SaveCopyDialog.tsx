/*
 * Asks for a file name, starting from a suggestion based on the original's. The typed text is kept
 * as it is, while a normalized form of it is validated and passed to `onSave`. Closing the dialog
 * after saving is left to the caller.
 */
import { useId, useState } from 'react'
import { Alert } from '../../ui/Alert.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { Field } from '../../ui/Field.tsx'
import { Form } from '../../ui/Form.tsx'
import { isPortableName, splitExtension } from '../file-names.ts'

interface SaveCopyDialogProps {
  /** The name of the original. */
  title: string
  onSave(name: string): void
  onClose(): void
}

/** Asks for the name of a copy that the editor will save. */
export function SaveCopyDialog({ title, onSave, onClose }: SaveCopyDialogProps) {
  // Puts ' copy' between the parts of the name: 'Letter' and '.odt' become 'Letter copy.odt'.
  // Later changes of `title` don't overwrite what the user typed.
  const [name, setName] = useState(() => splitExtension(title).join(' copy'))
  const formId = useId()
  // `normalize` composes characters, so an 'e' followed by a combining accent becomes a single
  // 'é'.
  const normalizedName = name.trim().normalize()
  // Needed besides the input's `maxLength`, which counts UTF-16 units: 200 times 'é' fits there,
  // but takes 400 bytes in UTF-8.
  const isValid = isPortableName(normalizedName)
  return (
    <Dialog
      title="Save a copy"
      closeLabel="Close without saving a copy"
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
      <Form id={formId} onSubmit={() => isValid && onSave(normalizedName)}>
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
