import { useEffect, useEffectEvent, useId, useState } from 'react'
import type { CalendarChange, CalendarItem, CalendarManagerView, CalendarSettings } from '../../../shared/calendar.ts'
import type { CalendarSource } from '../../api/calendar-source.ts'
import { isWritable } from '../../events/calendar-rights.ts'
import { ownTimeZone } from '../../lib/local-date-time.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Confirmation } from '../../ui/Confirmation.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { CheckField, Field } from '../../ui/Field.tsx'
import { Form } from '../../ui/Form.tsx'
import { LeaveQuestion } from '../../ui/LeaveQuestion.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useForm } from '../../ui/use-form.ts'
import { useLatestRequest } from '../../ui/use-latest-request.ts'
import { useTask } from '../../ui/use-task.ts'
import { CalendarFields } from './CalendarFields.tsx'
import { NEW_CALENDAR_COLOR } from './calendar-colors.ts'
import './calendar-manager.css'

interface CalendarManagerDialogProps {
  source: CalendarSource
  account: string
  onClose(): void
  /** Something was changed, or this calendar deleted. */
  onChanged(id: string, deleted: boolean): void
}

export type CalendarForm = Required<CalendarSettings>

const DONE: Record<CalendarChange['kind'], string> = {
  create: 'Calendar saved.',
  update: 'Calendar saved.',
  default: 'Default calendar updated.',
  delete: 'Empty calendar deleted.',
}

/** Makes, names, colours, hides and deletes the calendars of an account. */
export function CalendarManagerDialog({ source, account, onClose, onChanged }: CalendarManagerDialogProps) {
  const list = useLatestRequest<CalendarManagerView>('Calendars could not load.')
  const { answer: view, run: load } = list
  const [calendarId, setCalendarId] = useState('')
  const form = useForm(() => formOf())
  const { busy: saving, error: refusal, run, setError } = useTask()
  const [done, setDone] = useState('')
  const [deleting, setDeleting] = useState(false)
  const formId = useId()
  const ask = useEffectEvent((signal: AbortSignal) => source.manager(account, signal))
  useEffect(() => {
    load((signal) => ask(signal))
  }, [load])

  const calendar = view?.items.find(({ id }) => id === calendarId)
  const { changed, values } = form
  const busy = saving || list.busy
  const error = refusal || list.error
  const isNamed = calendar !== undefined || view?.mayCreate === true

  const choose = (id: string, among = view) => {
    const chosen = among?.items.find((one) => one.id === id)
    setCalendarId(chosen?.id ?? '')
    form.show(formOf(chosen))
    setDeleting(false)
    setError('')
    setDone('')
  }
  const send = async (action: CalendarChange) => {
    setDone('')
    const sent = await run(async () => {
      const { id } = await source.manage(account, action)
      onChanged(id, action.kind === 'delete')
      const next = await source.manager(account)
      await load(async () => next)
      choose(id, next)
    }, 'Calendar settings could not be saved.')
    setDeleting(false)
    if (sent) setDone(DONE[action.kind])
  }
  const on = () => ({ state: view!.state, id: calendarId, expectedName: calendar!.name })
  const save = () =>
    send(
      calendar ? { kind: 'update', ...on(), fields: values } : { kind: 'create', state: view!.state, fields: values },
    )
  const reload = () => {
    choose('')
    load((signal) => source.manager(account, signal))
  }
  const question = 'Discard unsaved calendar changes?'
  const close = () => form.leave(onClose, { question, discard: 'Discard and close' })

  const footer = () => {
    if (deleting && calendar)
      return (
        <Confirmation label="Delete calendar" question={`Delete the empty calendar "${calendar.name}"?`}>
          <button type="button" disabled={busy} onClick={() => setDeleting(false)}>
            Keep calendar
          </button>
          <button type="button" className="danger" disabled={busy} onClick={() => send({ kind: 'delete', ...on() })}>
            Confirm delete calendar
          </button>
        </Confirmation>
      )
    if (form.leaving) return <LeaveQuestion form={form} disabled={busy} />
    return (
      <>
        {calendar && (
          <button
            type="button"
            className="danger aside"
            disabled={busy || changed || calendar.isDefault || !calendar.myRights.mayDelete}
            onClick={() => setDeleting(true)}
          >
            Delete empty calendar
          </button>
        )}
        <button type="button" disabled={busy} onClick={close}>
          Done
        </button>
        {isNamed && (
          <button
            type="submit"
            form={formId}
            className="primary"
            aria-busy={saving}
            disabled={busy || !changed || !values.name.trim()}
          >
            {saving ? 'Saving...' : calendar ? 'Save calendar' : 'Create calendar'}
          </button>
        )}
      </>
    )
  }
  return (
    <Dialog
      className="calendar-manager"
      area="YOUR CALENDARS"
      title="Manage calendars"
      closeLabel="Close calendar settings"
      busy={busy}
      holdsWork={changed}
      onClose={close}
      footer={footer()}
    >
      {!view && list.busy && <StatusLine busy>Loading calendars...</StatusLine>}
      {view && (
        <Form id={formId} onSubmit={save}>
          <Field label="Calendar">
            <select
              aria-label="Calendar to manage"
              value={calendarId}
              disabled={busy || changed}
              onChange={({ target }) => choose(target.value)}
            >
              <option value="">{view.mayCreate ? 'Create a new calendar' : 'Choose a calendar'}</option>
              {view.items.map((item) => (
                <option key={item.id} value={item.id}>
                  {item.name}
                  {item.isDefault && ' (Default)'}
                  {!item.isSubscribed && ' (Not subscribed)'}
                </option>
              ))}
            </select>
          </Field>
          {calendar && <CheckField label="Subscribe to this calendar" disabled={busy} {...form.flag('isSubscribed')} />}
          {isNamed && <CalendarFields form={form} calendar={calendar} disabled={busy} />}
          {changed && (
            <button type="button" className="link" disabled={busy} onClick={() => choose(calendarId)}>
              Discard changes
            </button>
          )}
          {calendar && (
            <DefaultCalendar
              calendar={calendar}
              disabled={busy || changed}
              onChoose={() => send({ kind: 'default', ...on() })}
            />
          )}
        </Form>
      )}
      {error && (
        <Alert
          action={
            <button
              type="button"
              disabled={busy}
              onClick={() => form.leave(reload, { question, discard: 'Discard and reload' })}
            >
              Reload calendars
            </button>
          }
        >
          {error}
        </Alert>
      )}
      <StatusLine>{done}</StatusLine>
    </Dialog>
  )
}

interface DefaultCalendarProps {
  calendar: CalendarItem
  disabled: boolean
  onChoose(): void
}

function DefaultCalendar({ calendar, disabled, onChoose }: DefaultCalendarProps) {
  const { isDefault, isSubscribed } = calendar
  return (
    <>
      <div className="calendar-default">
        <p>
          {isDefault
            ? 'Default for new events.'
            : 'Use this calendar for new events when no calendar filter is selected.'}
        </p>
        <button
          type="button"
          disabled={disabled || isDefault || !isSubscribed || !isWritable(calendar)}
          onClick={onChoose}
        >
          Make default calendar
        </button>
      </div>
      <p className="note">
        {isDefault
          ? 'Choose another default before deleting this calendar.'
          : 'Only empty calendars can be deleted. Events and tasks must be moved first.'}
      </p>
    </>
  )
}

/** What the form shows of a calendar, or begins a new one with. */
function formOf(calendar?: CalendarItem): CalendarForm {
  if (!calendar) {
    const timeZone = ownTimeZone()
    return { name: '', color: NEW_CALENDAR_COLOR, timeZone, isSubscribed: true, isVisible: true }
  }
  const { name, color, timeZone, isSubscribed, isVisible } = calendar
  return { name, color, timeZone, isSubscribed, isVisible }
}
