/*
 * Shows a folder form in a dialog and imitates saving it: nothing is sent, the save waits 800 ms
 * and then succeeds or fails. The form state holds the values and whether they changed, the task
 * holds `busy` and `error`, and together they drive the fields, the buttons and the alert. Cancel
 * and the dialog's own close request take the same path through `form.leave`.
 */
import { useId } from 'react'
import { Alert } from '../Alert.tsx'
import { Dialog } from '../Dialog.tsx'
import { DiscardConfirmation } from '../DiscardConfirmation.tsx'
import { CheckField, Field } from '../Field.tsx'
import { Form } from '../Form.tsx'
import { useForm } from '../use-form.ts'
import { useTask } from '../use-task.ts'

/** An example of a dialog with a form. The name "Inbox" shows an error. */
export function GalleryDialog({ onClose }: { onClose(): void }) {
  const form = useForm({ name: 'Receipts', inside: '', synced: true })
  const { busy, error, run } = useTask()
  // The submit button sits in the footer, outside the form element, so it needs this id in its
  // `form` attribute to submit it.
  const formId = useId()

  const save = async () => {
    const saved = await run(async () => {
      await new Promise((resolve) => setTimeout(resolve, 800))
      // Runs after the wait, so the busy state is visible before the error. The match is exact:
      // "inbox" is saved.
      if (form.values.name === 'Inbox') throw new Error('Choose another name.')
    }, 'The folder could not be saved.')
    // A failed save keeps the dialog open, with the values still there for another try.
    if (saved) onClose()
  }
  const close = () => form.leave(onClose, { question: 'Discard unsaved changes?', discard: 'Discard edits' })
  return (
    <Dialog
      title="Folder"
      closeLabel="Close folder"
      busy={busy}
      hasUnsavedWork={form.changed}
      onClose={close}
      footer={
        <>
          <DiscardConfirmation form={form} />
          <button type="button" disabled={busy} onClick={close}>
            Cancel
          </button>
          <button
            type="submit"
            form={formId}
            className="primary"
            aria-busy={busy}
            disabled={busy || !form.changed || !form.values.name.trim()}
          >
            {busy ? 'Saving…' : 'Save changes'}
          </button>
        </>
      }
    >
      <p>A folder keeps messages together.</p>
      <Form id={formId} onSubmit={save}>
        <Field label="Name">
          <input data-autofocus type="text" maxLength={255} disabled={busy} {...form.text('name')} />
        </Field>
        <Field label="Inside">
          <select disabled={busy} {...form.text('inside')}>
            <option value="">Top level</option>
            <option value="projects">Projects</option>
          </select>
        </Field>
        <CheckField label="Keep a copy on this device" disabled={busy} {...form.checkbox('synced')} />
      </Form>
      {error && <Alert>{error}</Alert>}
    </Dialog>
  )
}
