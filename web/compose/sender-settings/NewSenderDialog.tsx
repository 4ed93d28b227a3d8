/*
 * Asks for a name and an address and creates a sending identity from them. The trimmed values go
 * through one `UnconfirmedWrite`, which remembers a request whose outcome is unknown. While there
 * is such a request, the fields are read-only and the button checks it instead of adding another
 * sender. On success the sender goes to `onCreated`, and closing the dialog is left to the parent.
 */
import { useId, useState } from 'react'
import type { IdentityCreateAction } from '../../../shared/mail/identities.ts'
import type { SenderIdentity } from '../../../shared/mail/mail.ts'
import { hasErrorCode, UnconfirmedWrite } from '../../api/unconfirmed-write.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { Field } from '../../ui/Field.tsx'
import { Form } from '../../ui/Form.tsx'
import { useForm } from '../../ui/use-form.ts'
import { useTask } from '../../ui/use-task.ts'
import { useWorkspace } from '../../workspace/use-workspace.ts'
import { createSender } from '../senders.ts'
import './sender-settings.css'

interface NewSenderDialogProps {
  initialName?: string
  initialEmail?: string
  onClose(): void
  /** Called with the sender as the server has stored it. */
  onCreated(identity: SenderIdentity): void
}

/**
 * These codes settle an attempt: no sender was added, so the details can be edited again. An error
 * such as `IDENTITY_UNCERTAIN` isn't listed and leaves the request pending.
 */
const REJECTIONS = hasErrorCode([
  'INVALID_IDENTITY',
  'IDENTITY_REJECTED',
  'IDENTITIES_DISABLED',
  'IDENTITY_CHANGED',
  'IDENTITY_LIMIT',
])

export function NewSenderDialog({ initialName = '', initialEmail = '', onClose, onCreated }: NewSenderDialogProps) {
  const workspace = useWorkspace()
  // Created once and kept until the dialog closes. A new object on each render would forget the
  // pending request, and a retry could then send something else.
  const [attempt] = useState(() => new UnconfirmedWrite<IdentityCreateAction, SenderIdentity>(REJECTIONS))
  const form = useForm({ name: initialName, email: initialEmail })
  const { busy, error, run } = useTask()
  const formId = useId()
  // Changing `attempt` doesn't render the dialog by itself. The new value shows when the task's
  // `busy` or `error` changes.
  const isPending = attempt.request !== undefined

  const submit = () =>
    run(async () => {
      // `' Shop '` is sent as `'Shop'`, while the capitals of an address are kept as typed.
      const request = { name: form.values.name.trim(), email: form.values.email.trim() }
      // If this throws, `onCreated` isn't called, and the dialog stays open with the error.
      onCreated(await attempt.send(request, (action) => createSender(workspace, action)))
    }, 'The sender could not be added. Retry to check its status.')

  return (
    <Dialog
      title="Add sender"
      closeLabel="Close add sender"
      busy={busy}
      hasUnsavedWork={form.changed}
      onClose={onClose}
      footer={
        <>
          <button type="button" disabled={busy} onClick={onClose}>
            Cancel
          </button>
          <button type="submit" form={formId} className="primary" disabled={busy} aria-busy={busy}>
            {busy ? 'Checking sender…' : isPending ? 'Check sender' : 'Add sender'}
          </button>
        </>
      }
    >
      <p>
        Add a sending identity for an address your mail server already authorizes. This does not create a mailbox or
        grant permission to use another address.
      </p>
      <Form id={formId} className="sender-form" onSubmit={submit}>
        <Field label="Display name">
          <input
            data-autofocus
            aria-label="New sender display name"
            maxLength={250}
            readOnly={isPending}
            {...form.text('name')}
          />
        </Field>
        <Field label="Email address">
          <input
            type="email"
            aria-label="New sender email address"
            required
            maxLength={320}
            autoComplete="off"
            readOnly={isPending}
            {...form.text('email')}
          />
        </Field>
      </Form>
      <p className="note">
        You can set Reply-To, automatic Bcc and a signature after adding it. If this name and address already exist,
        Tavro selects that sender.
      </p>
      {error && (
        <Alert>
          {error} {isPending && <small>These details are kept until the previous attempt is checked.</small>}
        </Alert>
      )}
    </Dialog>
  )
}
