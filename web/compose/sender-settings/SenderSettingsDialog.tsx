/*
 * Lets the user pick a sender and edit its name, addresses and signatures. Opening the dialog
 * refreshes the writing options and selects a sender, which fills one form that all the fields
 * share. Saving sends the form together with the values it started from, then selects the sender
 * that comes back, so that the form starts afresh from it. Switching senders and adding one are
 * disabled while there are unsaved changes, because both replace the form's values.
 */
import { useId, useLayoutEffect, useState } from 'react'
import type { SenderIdentity } from '../../../shared/mail/mail.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { DiscardConfirmation } from '../../ui/DiscardConfirmation.tsx'
import { Field } from '../../ui/Field.tsx'
import { Form } from '../../ui/Form.tsx'
import { showInView } from '../../ui/show-in-view.ts'
import { useForm } from '../../ui/use-form.ts'
import { useTask } from '../../ui/use-task.ts'
import { workspaceScope } from '../../workspace/account.ts'
import { useSource, useWorkspace, useWritingOptions } from '../../workspace/use-workspace.ts'
import { senderName } from '../sender.ts'
import { saveSender } from '../senders.ts'
import { SignatureUsageSettings } from '../signatures/SignatureUsageSettings.tsx'
import { FormattedSignature } from './FormattedSignature.tsx'
import { NewSenderDialog } from './NewSenderDialog.tsx'
import { EMPTY_FORM, formOf, saveActionOf } from './sender-form.ts'
import './sender-settings.css'

interface SenderSettingsDialogProps {
  onClose(): void
  /** The sender to show first. Defaults to the first one. */
  senderId?: string
  /** Opens the dialog for a new sender. */
  startAdding?: boolean
}

/**
 * For fields that hold several addresses separated by commas. `inputMode` only suggests a
 * keyboard; an input of type `email` would reject such a list.
 */
const ADDRESSES = { inputMode: 'email', autoComplete: 'off', maxLength: 32_000 } as const
const DISCARD = { question: 'Discard the changes to this sender?', discard: 'Discard changes' }

export function SenderSettingsDialog({ onClose, senderId, startAdding = false }: SenderSettingsDialogProps) {
  const workspace = useWorkspace()
  const options = useWritingOptions()
  // Without options there are no senders to choose from, and editing is off.
  const { identities = [], identityEditingEnabled: canEdit = false } = options ?? {}
  const canAdd = options?.identityCreationEnabled === true
  const scope = workspaceScope(useSource())
  // The sender as it was last loaded or saved, not as it is being edited. It stays the same when
  // the options change elsewhere, so a save reports the values that the user started from.
  const [identity, setIdentity] = useState<SenderIdentity>()
  const form = useForm(EMPTY_FORM)
  const { busy: loading, error, run, setError } = useTask()
  const [imageBusy, setImageBusy] = useState(false)
  // `startAdding` counts only when the dialog opens. Closing the inner dialog returns to the
  // settings.
  const [adding, setAdding] = useState(startAdding)
  // Connects the save button to the form, as the button is in the footer, outside the form
  // element.
  const formId = useId()

  const { changed } = form
  // Reading an image blocks closing, saving and switching, but not typing: the fields depend on
  // `locked`, which leaves `imageBusy` out.
  const busy = loading || imageBusy
  const locked = loading || !identity
  // Changes the sender and the form together, since `saveActionOf` compares the two. Resetting the
  // form also gives `FormattedSignature` a new key, which closes its editor. Without a sender, the
  // form is empty and read-only.
  const select = (identity: SenderIdentity | undefined) => {
    setIdentity(identity)
    form.reset(identity ? formOf(identity) : EMPTY_FORM)
    setError('')
  }
  // Also serves the reload button, where it replaces unsaved changes. They are kept if the request
  // fails, because `select` runs only after it.
  const load = () =>
    run(async () => {
      const { identities: loaded } = await workspace.account.refreshWritingOptions()
      // A reload stays with the current sender. The first load takes `senderId`, and the first
      // sender is used if the preferred one no longer exists. An empty list selects nothing.
      const preferredId = identity?.id ?? senderId
      select(loaded.find(({ id }) => id === preferredId) ?? loaded[0])
    }, 'Sender settings could not load.')
  const save = () => {
    if (!identity || busy) return
    form.keepEditing()
    run(async () => {
      // The action is built inside the task, so that an error from it is shown in the dialog like
      // one from the server. On success the form takes over the stored values: a name typed as
      // `'Mira K '` comes back as `'Mira K'`, and nothing counts as changed any more. After an
      // error, the edits remain.
      select(await saveSender(workspace, saveActionOf(identity, form.values)))
    }, 'Sender settings could not save.')
  }
  // Asks first if there are unsaved changes, and calls `onClose` at once if there are none.
  const close = () => form.leave(onClose, DISCARD)

  // biome-ignore lint/correctness/useExhaustiveDependencies: once, before the dialog is painted
  useLayoutEffect(() => {
    // When the dialog is shown again after signing in, unsaved edits are kept.
    if (!changed) load()
  }, [])

  return (
    <>
      <Dialog
        title="Sender & signature"
        closeLabel="Close sender settings"
        className="sender-settings"
        busy={busy}
        hasUnsavedWork={changed}
        onClose={close}
        footer={
          <>
            {changed && !form.pendingLeave && <small>Save or discard your changes before switching senders.</small>}
            {error && <Alert ref={showInView}>{error}</Alert>}
            <DiscardConfirmation form={form} />
            <button type="button" className="quiet" disabled={busy} onClick={load}>
              {changed ? 'Discard & reload' : 'Reload'}
            </button>
            <button type="button" disabled={busy} onClick={close}>
              Done
            </button>
            <button
              type="submit"
              form={formId}
              className="primary"
              disabled={busy || !changed || !canEdit}
              aria-busy={loading}
            >
              {loading ? 'Loading…' : 'Save changes'}
            </button>
          </>
        }
      >
        <header>
          <p>
            Set the name, reply address, automatic Bcc, and signature for each sender.{' '}
            {canAdd ? 'Changes are saved to your mail server.' : 'Changes are saved in Tavro for this mailbox.'}
          </p>
          {canAdd && (
            <button type="button" disabled={busy || changed || !canEdit} onClick={() => setAdding(true)}>
              Add sender
            </button>
          )}
        </header>
        <Form id={formId} onSubmit={save}>
          <div className="sender-form">
            <Field label="Sender">
              <select
                aria-label="Sender to configure"
                value={identity?.id ?? ''}
                disabled={busy || changed}
                onChange={(event) => select(identities.find(({ id }) => id === event.target.value))}
              >
                {!identity && <option value="">{loading ? 'Loading senders…' : 'No sender available'}</option>}
                {identities.map((one) => (
                  <option key={one.id} value={one.id}>
                    {senderName(one)}
                  </option>
                ))}
              </select>
            </Field>
            <Field label="Display name">
              <input aria-label="Sender display name" maxLength={250} readOnly={locked} {...form.text('name')} />
            </Field>
            <Field label="Reply-To">
              <input
                {...ADDRESSES}
                aria-label="Sender Reply-To"
                placeholder="Defaults to the sending address"
                readOnly={locked}
                {...form.text('replyTo')}
              />
            </Field>
            <Field label="Automatically Bcc">
              <input
                {...ADDRESSES}
                aria-label="Sender automatic Bcc"
                placeholder="archive@example.com"
                readOnly={locked}
                {...form.text('bcc')}
              />
            </Field>
            <p className="note">
              Separate addresses with commas. Automatic Bcc appears in new drafts so you can review or remove it before
              sending.
            </p>
            <p className="note">Address permissions remain managed by your mail server.</p>
          </div>
          <div className="sender-form">
            <Field label="Plain-text signature">
              <textarea
                dir="auto"
                aria-label="Sender signature"
                rows={7}
                maxLength={8000}
                placeholder="Your name, role, and contact details"
                readOnly={locked}
                {...form.text('textSignature')}
              />
            </Field>
            <SignatureUsageSettings key={scope} scope={scope} disabled={busy} />
          </div>
          <FormattedSignature
            key={form.resetCount}
            signature={form.values.htmlSignature}
            plainSignature={form.values.textSignature}
            isStoredHere={identity?.signatureKeptHere && identity.htmlSignature === form.values.htmlSignature}
            disabled={locked}
            imageBusy={imageBusy}
            onChange={(htmlSignature) => form.change({ htmlSignature })}
            onPlainSignature={(textSignature) => form.change({ textSignature })}
            onImageBusy={setImageBusy}
            onError={setError}
          />
        </Form>
      </Dialog>
      {adding && (
        <NewSenderDialog
          onClose={() => setAdding(false)}
          onCreated={(created) => {
            // The new sender is shown right away, so that its other settings can be filled in.
            setAdding(false)
            select(created)
          }}
        />
      )}
    </>
  )
}
