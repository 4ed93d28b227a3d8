import { type ChangeEvent, useId, useLayoutEffect, useState } from 'react'
import type {
  AutomaticReplyAction,
  AutomaticReplyResult,
  AutomaticReplySettings,
} from '../../../shared/mail/automatic-replies.ts'
import type { AutomaticReplyMembers } from '../../api/mail-rules.ts'
import { isClientErrorExcept, UnconfirmedWrite } from '../../api/unconfirmed-write.ts'
import { localTimeZone } from '../../lib/local-date-time.ts'
import { loadTemporal } from '../../lib/temporal.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { DiscardConfirmation } from '../../ui/DiscardConfirmation.tsx'
import { CheckField, Field } from '../../ui/Field.tsx'
import { Form } from '../../ui/Form.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { type FormState, useForm } from '../../ui/use-form.ts'
import { useTask } from '../../ui/use-task.ts'
import { EMPTY_REPLY, keepsFormatting, pausesRules, type ReplyForm, replyAction, replyFormOf } from './reply-form.ts'
import './automatic-replies.css'

interface AutomaticReplyDialogProps {
  source: AutomaticReplyMembers
  accountName: string
  onClose(): void
}

const isRefused = isClientErrorExcept('AUTOMATIC_REPLY_UNCERTAIN')

/** What the mail server answers for the user, and when. */
export function AutomaticReplyDialog({ source, accountName, onClose }: AutomaticReplyDialogProps) {
  const [timeZone] = useState(() => localTimeZone())
  const [write] = useState(() => new UnconfirmedWrite<AutomaticReplyAction, AutomaticReplyResult>(isRefused))
  const [settings, setSettings] = useState<AutomaticReplySettings>()
  const form = useForm(EMPTY_REPLY)
  const [pauseConfirmed, setPauseConfirmed] = useState(false)
  const [status, setStatus] = useState('')
  const { busy, target, error, run } = useTask()
  const formId = useId()
  const pending = write.request
  const isHeld = form.changed || pending !== undefined

  const apply = (answer: AutomaticReplySettings) => {
    write.forget()
    setSettings(answer)
    form.reset(replyFormOf(answer, timeZone))
    setPauseConfirmed(false)
  }
  const load = (otherwise = 'Settings could not load.') => {
    setStatus('')
    return run(
      async (signal) => {
        const [answer] = await Promise.all([source.load(signal), loadTemporal()])
        apply(answer)
      },
      otherwise,
      'load',
    )
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, before the dialog is painted
  useLayoutEffect(() => {
    // Shown again after a new sign-in, it has them already, and perhaps text that is not saved.
    if (!settings) load('Automatic replies could not load.')
  }, [])

  const save = () => {
    if (!settings) return
    setStatus('')
    form.keepEditing()
    run(
      async () => {
        const action = pending ?? replyAction(settings, form.values, pauseConfirmed, timeZone)
        apply(await write.send(action, source.save))
        setStatus('Automatic reply settings saved.')
      },
      'Saving could not be confirmed.',
      'save',
    )
  }
  const leave = (go: () => void, question: string, discard: string) => {
    const warning = pending ? 'The server may already have saved these settings. ' : ''
    if (!busy) form.leave(go, { question: warning + question, discard }, isHeld)
  }
  const close = () => leave(onClose, 'Close and discard local edits?', 'Discard changes')
  const reload = () => leave(load, 'Discard local edits and reload the server settings?', 'Discard and reload')

  const saving = busy && target === 'save'
  const canSave = settings?.writable && isHeld && (pauseConfirmed || !pausesRules(settings, form.values))
  return (
    <Dialog
      title="Automatic replies"
      closeLabel="Close automatic replies"
      className="automatic-replies"
      busy={busy}
      hasUnsavedWork={isHeld || saving}
      onClose={close}
      footer={
        settings && (
          <>
            <DiscardConfirmation form={form} disabled={busy} />
            <button type="button" className="quiet" disabled={busy} onClick={reload}>
              Reload
            </button>
            <button type="button" disabled={busy} onClick={close}>
              Done
            </button>
            <button type="submit" form={formId} className="primary" disabled={busy || !canSave} aria-busy={saving}>
              {saving ? 'Saving...' : pending ? 'Retry save' : 'Save changes'}
            </button>
          </>
        )
      }
    >
      <p>{accountName}</p>
      {settings && <p>Reply from your mail server, even while Tavro is closed.</p>}
      {settings && (
        <Form id={formId} onSubmit={save}>
          <Permissions settings={settings} />
          <fieldset className="reply-fields" disabled={busy || pending !== undefined || !settings.writable}>
            <ReplyFields
              settings={settings}
              form={form}
              timeZone={timeZone}
              pauseConfirmed={pauseConfirmed}
              onPause={setPauseConfirmed}
            />
          </fieldset>
        </Form>
      )}
      {pending && !saving && (
        <p className="note">
          The last save is unconfirmed. Retry checks the exact same settings. Reload to review the server before making
          another change.
        </p>
      )}
      <StatusLine busy={busy && !saving}>
        {busy && !saving ? 'Loading automatic reply settings...' : !form.changed && status}
      </StatusLine>
      {error && <Alert onRetry={settings ? undefined : () => load()}>{error}</Alert>}
    </Dialog>
  )
}

function Permissions({ settings: { writable, canEnable } }: { settings: AutomaticReplySettings }) {
  if (!writable) return <p className="note">This connection allows viewing these settings only.</p>
  if (canEnable) return null
  return (
    <p className="note">
      This connection restricts outgoing mail. You can turn existing replies off, but enabling replies requires
      unrestricted sending.
    </p>
  )
}

interface ReplyFieldsProps {
  settings: AutomaticReplySettings
  form: FormState<ReplyForm>
  timeZone: string
  pauseConfirmed: boolean
  onPause(confirmed: boolean): void
}

function ReplyFields({ settings, form, timeZone, pauseConfirmed, onPause }: ReplyFieldsProps) {
  const { active, canEnable, value } = settings
  const { isEnabled } = form.values
  const keeps = keepsFormatting(settings, form.values)
  const time = (field: 'start' | 'end') => ({
    type: 'datetime-local',
    step: 1,
    min: '1970-01-01T00:00',
    max: '9998-12-31T23:59',
    value: form.values[field],
    // Browsers leave out seconds that are zero: unlike the time that was shown, though it is the same.
    onChange: ({ target }: ChangeEvent<HTMLInputElement>) =>
      form.change({ [field]: target.value.replace(/T\d\d:\d\d$/, '$&:00') }),
  })
  return (
    <>
      <CheckField
        label="Enable automatic replies"
        disabled={!canEnable && !isEnabled}
        checked={isEnabled}
        onChange={({ target }) => {
          form.change({ isEnabled: target.checked })
          onPause(false)
        }}
      />
      <Field label="Subject">
        <input
          type="text"
          aria-label="Automatic reply subject"
          maxLength={511}
          placeholder="Use the server's default reply subject"
          {...form.text('subject')}
        />
      </Field>
      {value.htmlBody && (
        <>
          <p className="note">
            This reply contains formatting. Keep it unchanged, or explicitly replace it with plain text.
          </p>
          <CheckField label="Replace the formatted reply with plain text" {...form.checkbox('replacesFormatting')} />
        </>
      )}
      <Field label={keeps ? 'Existing plain-text alternative' : 'Reply message'}>
        <textarea
          aria-label="Automatic reply message"
          rows={6}
          maxLength={2047}
          readOnly={keeps}
          placeholder={keeps ? 'The formatted reply is preserved.' : 'Let people know when you will be available.'}
          {...form.text('message')}
          {...(keeps && { value: value.textBody ?? '' })}
        />
      </Field>
      <div className="reply-period">
        <Field label="Starts (optional)">
          <input aria-label="Automatic reply start" {...time('start')} />
        </Field>
        <Field label="Ends (optional)">
          <input aria-label="Automatic reply end" {...time('end')} />
        </Field>
      </div>
      <p className="note">
        Times use {timeZone.replaceAll('_', ' ')}. Leave both blank for replies until you turn them off.
      </p>
      {pausesRules(settings, form.values) ? (
        <div className="reply-pause">
          <p>
            Active rules: <strong>{active?.name}</strong>
          </p>
          <p>Enabling replies pauses these filtering rules. Turning replies off will not restart them automatically.</p>
          <CheckField
            label="Pause these rules while enabling replies"
            checked={pauseConfirmed}
            onChange={({ target }) => onPause(target.checked)}
          />
        </div>
      ) : (
        active?.name === 'vacation' && (
          <p className="note">
            Automatic replies are the active server script. Turning them off does not restart previously paused
            filtering rules.
          </p>
        )
      )}
    </>
  )
}
