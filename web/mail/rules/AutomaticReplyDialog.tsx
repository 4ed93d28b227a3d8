/*
 * Loads the automatic reply settings of the server into a form and writes the edited form back.
 * `showSettings` is where both paths end: it takes what the server returned and resets the form to
 * it. `attempt` holds a request whose result is unknown. While there is one, the fields are locked
 * and saving sends the same request again, until it succeeds or the settings are reloaded.
 */
import { type ChangeEvent, useId, useLayoutEffect, useState } from 'react'
import type {
  AutomaticReplyAction,
  AutomaticReplyResult,
  AutomaticReplySettings,
} from '../../../shared/mail/automatic-replies.ts'
import type { AutomaticReplyMembers } from '../../api/mail-rules.ts'
import { isClientErrorExcept, UnconfirmedWrite } from '../../api/unconfirmed-write.ts'
import { localTimeZone, timeZoneName } from '../../lib/local-date-time.ts'
import { loadTemporal } from '../../lib/temporal.ts'
import { Alert } from '../../ui/Alert.tsx'
import { DateInput } from '../../ui/DateInput.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { DiscardConfirmation } from '../../ui/DiscardConfirmation.tsx'
import { CheckField, Field } from '../../ui/Field.tsx'
import { Form } from '../../ui/Form.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { type FormState, useForm } from '../../ui/use-form.ts'
import { useTask } from '../../ui/use-task.ts'
import {
  EMPTY_REPLY,
  isSameReply,
  keepsFormatting,
  pausesRules,
  type ReplyForm,
  replyAction,
  replyFormOf,
} from './reply-form.ts'
import './automatic-replies.css'

interface AutomaticReplyDialogProps {
  source: AutomaticReplyMembers
  accountName: string
  onClose(): void
}

/**
 * Decides which errors mean that the server refused the change. The excluded code does not, as the
 * settings may have been saved despite it.
 */
const isRejected = isClientErrorExcept('AUTOMATIC_REPLY_UNCERTAIN')

/** Edits the automatic reply of the mail server. */
export function AutomaticReplyDialog({ source, accountName, onClose }: AutomaticReplyDialogProps) {
  // Fixed while the dialog exists. The form is filled and saved in the same zone, even if the
  // device changes its own meanwhile.
  const [timeZone] = useState(() => localTimeZone())
  // Created once and kept across renders, as it has to remember the unconfirmed request.
  const [attempt] = useState(() => new UnconfirmedWrite<AutomaticReplyAction, AutomaticReplyResult>(isRejected))
  const [settings, setSettings] = useState<AutomaticReplySettings>()
  const form = useForm(EMPTY_REPLY)
  const [pauseConfirmed, setPauseConfirmed] = useState(false)
  const [status, setStatus] = useState('')
  const { busy, target, error, run } = useTask()
  const formId = useId()
  // `attempt` is not React state, so its request is read again in each render.
  const pending = attempt.request
  // An unconfirmed request counts as unsaved work even if the form has no changes.
  const hasUnsavedWork = form.changed || pending !== undefined

  // The server's answer makes an older request obsolete, so it is forgotten first. Pausing rules
  // has to be confirmed again for the next change.
  const showSettings = (loaded: AutomaticReplySettings) => {
    attempt.forget()
    setSettings(loaded)
    form.reset(replyFormOf(loaded, timeZone))
    setPauseConfirmed(false)
  }
  const load = (fallbackError = 'Settings could not load.') => {
    setStatus('')
    return run(
      async (signal) => {
        // Both are awaited before the form is filled, because its start and end are converted to
        // the local time zone. They load in parallel to save time.
        const [loaded] = await Promise.all([source.load(signal), loadTemporal()])
        showSettings(loaded)
      },
      fallbackError,
      'load',
    )
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, before the dialog is painted
  useLayoutEffect(() => {
    // When the dialog is shown again after signing in, the settings and unsaved text are still there.
    if (!settings) load('Automatic replies could not load.')
  }, [])

  // Sends the form, or the unconfirmed request if there is one. If a step fails, `showSettings` is
  // not reached, and the edits stay in the form.
  const save = () => {
    if (!settings) return
    setStatus('')
    form.keepEditing()
    run(
      async (signal) => {
        // Rules that were changed on another computer meanwhile don't matter, unless they are active now.
        const latest = pending ? settings : await source.load(signal)
        // If the reply is unchanged on the server, the latest settings are used, including the
        // rules active now. If it differs, the action is based on the settings that were shown,
        // not on ones the person has not seen.
        const base = isSameReply(latest, settings) ? latest : settings
        // A retry has to be the exact same request, so the form is not read again.
        const action = pending ?? replyAction(base, form.values, pauseConfirmed, timeZone)
        showSettings(await attempt.send(action, source.save))
        setStatus('Automatic reply settings saved.')
      },
      'Saving could not be confirmed.',
      'save',
    )
  }
  // Does nothing while a task is running. With an unconfirmed request, the question starts with a
  // warning, as discarding the local edits does not undo what the server may have saved.
  const leave = (proceed: () => void, question: string, discard: string) => {
    const warning = pending ? 'The server may already have saved these settings. ' : ''
    if (!busy) form.leave(proceed, { question: warning + question, discard }, hasUnsavedWork)
  }
  const close = () => leave(onClose, 'Close and discard local edits?', 'Discard changes')
  const reload = () => leave(load, 'Discard local edits and reload the server settings?', 'Discard and reload')

  // Tells a save from a load, since both set `busy`. Only a load shows the loading text, and only
  // a save changes the button.
  const saving = busy && target === 'save'
  // An unconfirmed request enables the button without any change in the form. Otherwise, "Retry
  // save" could not be clicked.
  const canSave = settings?.writable && hasUnsavedWork
  return (
    <Dialog
      title="Automatic replies"
      closeLabel="Close automatic replies"
      className="automatic-replies"
      busy={busy}
      hasUnsavedWork={hasUnsavedWork || saving}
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

/**
 * The first restriction that applies is shown. A connection that cannot write gets no note about
 * sending, as nothing can be changed anyway.
 */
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

/**
 * False for null, which means that no time is set. An instant ending in 10:00:30Z has 30 seconds,
 * so its field gets a step of 1 instead of 60.
 */
function hasSeconds(instant: string | null): boolean {
  return instant !== null && new Date(instant).getUTCSeconds() > 0
}

interface ReplyFieldsProps {
  settings: AutomaticReplySettings
  form: FormState<ReplyForm>
  timeZone: string
  /**
   * Kept by the dialog, not here, because saving passes it on and new settings reset it.
   */
  pauseConfirmed: boolean
  onPause(confirmed: boolean): void
}

function ReplyFields({ settings, form, timeZone, pauseConfirmed, onPause }: ReplyFieldsProps) {
  const { active, canEnable, value } = settings
  const { isEnabled } = form.values
  // While the formatting is kept, the message is read-only and shows the stored plain text. That
  // value is spread after the form's own and overrides it, so text typed earlier stays in the
  // form.
  const isFormattedKept = keepsFormatting(settings, form.values)
  // Builds the properties of both date fields. A change to "2031-02-03T10:00" is stored as
  // "2031-02-03T10:00:00". An empty value, or one that has seconds, doesn't match the pattern and
  // stays as it is.
  const time = (field: 'start' | 'end') => ({
    type: 'datetime-local' as const,
    isOptional: true,
    // Show seconds only if some are stored. Otherwise, people would have to enter them.
    step: hasSeconds(field === 'start' ? value.fromDate : value.toDate) ? 1 : 60,
    min: '1970-01-01T00:00',
    max: '9998-12-31T23:59',
    value: form.values[field],
    // Browsers omit seconds that are zero. Add them, so that the value equals the one in the form.
    onChange: ({ target }: ChangeEvent<HTMLInputElement>) =>
      form.change({ [field]: target.value.replace(/T\d\d:\d\d$/, '$&:00') }),
  })
  // Without the right to enable replies, the first checkbox works only while it is checked, so
  // that existing replies can be turned off.
  return (
    <>
      <CheckField
        label="Enable automatic replies"
        disabled={!canEnable && !isEnabled}
        checked={isEnabled}
        onChange={({ target }) => {
          // A confirmation applies only to the choice it was given for. Switching replies on or
          // off withdraws it.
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
      <Field label={isFormattedKept ? 'Existing plain-text alternative' : 'Reply message'}>
        <textarea
          dir="auto"
          aria-label="Automatic reply message"
          rows={6}
          maxLength={2047}
          readOnly={isFormattedKept}
          placeholder={
            isFormattedKept ? 'The formatted reply is preserved.' : 'Let people know when you will be available.'
          }
          {...form.text('message')}
          {...(isFormattedKept && { value: value.textBody ?? '' })}
        />
      </Field>
      <div className="reply-period">
        <Field label="Starts (optional)">
          <DateInput aria-label="Automatic reply start" {...time('start')} />
        </Field>
        <Field label="Ends (optional)">
          <DateInput aria-label="Automatic reply end" {...time('end')} />
        </Field>
      </div>
      <p className="note">
        Times use {timeZoneName(timeZone).replaceAll('_', ' ')}. Leave both blank for replies until you turn them off.
      </p>
      {pausesRules(settings, form.values) ? (
        <div className="reply-pause">
          <p>
            Active rules: <strong>{active?.name}</strong>
          </p>
          <p>Enabling replies pauses these filtering rules. Turning replies off will not restart them automatically.</p>
          <CheckField
            label="Pause these rules while enabling replies"
            // On small screens, it is below the visible part. The browser scrolls to it when people save.
            required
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
