import { type FormEvent, useEffect, useId, useState } from 'react'
import type { SenderIdentity } from '../../../shared/mail.ts'
import { messageOf } from '../../lib/message-of.ts'
import { useMail, useMailReader } from '../../mail/use-mail.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { senderName } from '../sender.ts'
import { SignatureUsageSettings } from '../signatures/SignatureUsageSettings.tsx'
import { FormattedSignature } from './FormattedSignature.tsx'
import { NewSenderDialog } from './NewSenderDialog.tsx'
import { EMPTY_FORM, formOf, isChanged, type SenderForm, saveActionOf, savedIdentity } from './sender-form.ts'
import './sender-settings.css'

interface SenderSettingsDialogProps {
  onClose(): void
  /** The sender to begin with; else the first. */
  senderId?: string
  /** Begins with a new sender. */
  startAdding?: boolean
}

export function SenderSettingsDialog({ onClose, senderId, startAdding = false }: SenderSettingsDialogProps) {
  const readMail = useMailReader()
  const identities = useMail((mail) => mail.writingOptions?.identities) ?? []
  const editable = useMail((mail) => mail.writingOptions?.identityEditingEnabled === true)
  const scope = useMail((mail) => mail.workspaceScope ?? '')
  const [identity, setIdentity] = useState<SenderIdentity>()
  const [form, setForm] = useState(EMPTY_FORM)
  /** Counts the selections: each begins with a new signature editor. */
  const [selections, setSelections] = useState(0)
  const [loading, setLoading] = useState(true)
  const [imageBusy, setImageBusy] = useState(false)
  const [error, setError] = useState('')
  const [asksDiscard, setAsksDiscard] = useState(false)
  const [adding, setAdding] = useState(startAdding)
  const formId = useId()

  const changed = identity !== undefined && isChanged(identity, form)
  const busy = loading || imageBusy
  const change = (changes: Partial<SenderForm>) => setForm((now) => ({ ...now, ...changes }))
  const select = (chosen: SenderIdentity | undefined) => {
    setIdentity(chosen)
    setForm(chosen ? formOf(chosen) : EMPTY_FORM)
    setSelections((count) => count + 1)
    setError('')
    setAsksDiscard(false)
  }
  const attempt = async (work: () => Promise<void>, fallback: string) => {
    setLoading(true)
    setError('')
    setAsksDiscard(false)
    try {
      await work()
    } catch (failure) {
      setError(messageOf(failure, fallback))
    } finally {
      setLoading(false)
    }
  }
  const load = () =>
    attempt(async () => {
      const { identities: loaded } = await readMail().refreshWritingOptions()
      const wanted = identity?.id ?? senderId
      select(loaded.find(({ id }) => id === wanted) ?? loaded[0])
    }, 'Sender settings could not load.')
  const save = (event: FormEvent) => {
    event.preventDefault()
    event.stopPropagation()
    if (!identity || busy) return
    attempt(async () => {
      const action = saveActionOf(identity, form)
      await readMail().saveIdentity(action)
      select(savedIdentity(identity, action))
    }, 'Sender settings could not save.')
  }
  const close = () => (changed ? setAsksDiscard(true) : onClose())

  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the dialog opens
  useEffect(() => {
    load()
  }, [])

  return (
    <>
      <Dialog
        title="Sender & signature"
        closeLabel="Close sender settings"
        className="sender-settings"
        busy={busy}
        holdsWork={changed}
        onClose={close}
        footer={
          <>
            {changed && !asksDiscard && <small>Save or discard your changes before switching senders.</small>}
            {error && <Alert>{error}</Alert>}
            {asksDiscard && (
              <Alert
                action={
                  <span>
                    <button type="button" onClick={() => setAsksDiscard(false)}>
                      Keep editing
                    </button>
                    <button type="button" className="danger" onClick={onClose}>
                      Discard changes
                    </button>
                  </span>
                }
              >
                Discard the changes to this sender?
              </Alert>
            )}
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
              disabled={busy || !changed || !editable}
              aria-busy={loading}
            >
              {loading ? 'Loading…' : 'Save changes'}
            </button>
          </>
        }
      >
        <header>
          <p>
            Set the name, reply address, automatic Bcc, and signature for each sender. Changes are saved to your mail
            server.
          </p>
          <button type="button" disabled={busy || changed || !editable} onClick={() => setAdding(true)}>
            Add sender
          </button>
        </header>
        <form id={formId} onSubmit={save}>
          <div className="sender-form">
            <label className="field">
              <span>Sender</span>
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
            </label>
            <label className="field">
              <span>Display name</span>
              <input
                aria-label="Sender display name"
                maxLength={250}
                value={form.name}
                readOnly={loading}
                onChange={(event) => change({ name: event.target.value })}
              />
            </label>
            <AddressField
              text="Reply-To"
              label="Sender Reply-To"
              placeholder="Defaults to the sending address"
              value={form.replyTo}
              readOnly={loading}
              onChange={(replyTo) => change({ replyTo })}
            />
            <AddressField
              text="Automatically Bcc"
              label="Sender automatic Bcc"
              placeholder="archive@example.com"
              value={form.bcc}
              readOnly={loading}
              onChange={(bcc) => change({ bcc })}
            />
            <p className="note">
              Separate addresses with commas. Automatic Bcc appears in new drafts so you can review or remove it before
              sending.
            </p>
            <p className="note">Address permissions remain managed by your mail server.</p>
          </div>
          <div className="sender-form">
            <label className="field">
              <span>Plain-text signature</span>
              <textarea
                aria-label="Sender signature"
                rows={7}
                maxLength={8000}
                placeholder="Your name, role, and contact details"
                value={form.textSignature}
                readOnly={loading}
                onChange={(event) => change({ textSignature: event.target.value })}
              />
            </label>
            <SignatureUsageSettings key={scope} scope={scope} disabled={busy} />
          </div>
          <FormattedSignature
            key={selections}
            signature={form.htmlSignature}
            plainSignature={form.textSignature}
            disabled={loading || !identity}
            imageBusy={imageBusy}
            onChange={(htmlSignature) => change({ htmlSignature })}
            onPlainSignature={(textSignature) => change({ textSignature })}
            onImageBusy={setImageBusy}
            onError={setError}
          />
        </form>
      </Dialog>
      {adding && (
        <NewSenderDialog
          onClose={() => setAdding(false)}
          onCreated={(created) => {
            setAdding(false)
            select(created)
          }}
        />
      )}
    </>
  )
}

interface AddressFieldProps {
  text: string
  label: string
  placeholder: string
  value: string
  readOnly: boolean
  onChange(value: string): void
}

function AddressField({ text, label, placeholder, value, readOnly, onChange }: AddressFieldProps) {
  return (
    <label className="field">
      <span>{text}</span>
      <input
        aria-label={label}
        inputMode="email"
        autoComplete="off"
        maxLength={32_000}
        placeholder={placeholder}
        value={value}
        readOnly={readOnly}
        onChange={(event) => onChange(event.target.value)}
      />
    </label>
  )
}
