import { type ReactNode, useId, useRef, useState } from 'react'
import { notifyCalendarChanged } from '../../events/calendar-changed.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Confirmation } from '../../ui/Confirmation.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { Form } from '../../ui/Form.tsx'
import { DiscardConfirmation } from '../../ui/DiscardConfirmation.tsx'
import type { FormState } from '../../ui/use-form.ts'
import { useScrollMemory } from '../../ui/use-scroll-memory.ts'
import type { EntryEditor } from './use-entry-editor.ts'
import './entry-dialog.css'

interface EntryDialogProps {
  editor: Pick<EntryEditor<unknown, object, never>, 'busy' | 'error' | 'isOpen' | 'reload'> & {
    form: Pick<
      FormState<{ title: string; calendarIds: string[] }>,
      'values' | 'changed' | 'leave' | 'pendingLeave' | 'keepEditing'
    >
  }
  /** "event", for "Close event editor" and "Reload event". */
  thing: string
  /** The part of the page that the dialog belongs to. */
  area: string
  title: string
  /** Where the place in a long form is remembered. */
  memory: { scope: string; area: string; key: string }
  words: { save: string; remove: string; removeQuestion: string; confirmRemoval?: string; reloadQuestion?: string }
  /** What goes for saving and for removing alike, beside their buttons. */
  choice?: ReactNode
  canEdit?: boolean
  /** Something else is under way that belongs to the entry. */
  waiting?: boolean
  /** Something would be lost, if it is not only what the fields hold. */
  holdsWork?: boolean
  /** It is saved, and there is only something to read. */
  done?: boolean
  onSave(): void
  /** Absent for a new entry. */
  onRemove?(): Promise<unknown>
  onClose(): void
  children: ReactNode
}

const DISCARD = { question: 'Discard unsaved changes?', discard: 'Discard edits' }

/** The dialog around the fields of an event or a task. Questions stand in place of its buttons. */
export function EntryDialog(props: EntryDialogProps) {
  const { editor, thing, area, title, memory, words, canEdit = true, waiting = false, done = false, children } = props
  const { form, busy, error, isOpen, reload } = editor
  const { holdsWork = form.changed, choice, onSave, onRemove, onClose } = props
  const [removing, setRemoving] = useState(false)
  const formId = useId()
  const body = useRef<HTMLDivElement>(null)
  useScrollMemory(body, memory.scope, memory.area, memory.key, { ready: !busy && !error })

  const leave: typeof form.leave = (...way) => {
    // One question at a time.
    setRemoving(false)
    form.leave(...way)
  }
  const goBack = () => {
    onClose()
    // What has failed here may have happened all the same.
    if (error) notifyCalendarChanged()
  }
  const close = () => leave(goBack, DISCARD, holdsWork && !done)
  const remove = async () => {
    await onRemove?.()
    setRemoving(false)
  }
  const askToReload = () =>
    leave(() => void reload?.(), { ...DISCARD, question: words.reloadQuestion ?? DISCARD.question })
  const incomplete = !form.values.title.trim() || form.values.calendarIds.length === 0
  const chosen = choice && (
    <fieldset className="entry-choice" disabled={busy || isOpen}>
      {choice}
    </fieldset>
  )
  const footer = () => {
    if (done || !canEdit)
      return (
        <button type="button" className="primary" disabled={busy} onClick={close}>
          Done
        </button>
      )
    if (removing)
      return (
        <Confirmation label={words.remove} question={words.removeQuestion}>
          {chosen}
          <button type="button" disabled={busy} onClick={() => setRemoving(false)}>
            Keep editing
          </button>
          <button type="button" className="danger" disabled={busy} onClick={remove}>
            {words.confirmRemoval ?? 'Delete permanently'}
          </button>
        </Confirmation>
      )
    if (form.pendingLeave) return <DiscardConfirmation form={form} disabled={busy} />
    return (
      <>
        {onRemove && (
          <button
            type="button"
            className="danger aside"
            disabled={busy || waiting || isOpen}
            onClick={() => setRemoving(true)}
          >
            {words.remove}
          </button>
        )}
        {chosen}
        <button type="button" disabled={busy} onClick={close}>
          Cancel
        </button>
        <button
          type="submit"
          form={formId}
          className="primary"
          aria-busy={busy}
          disabled={busy || waiting || incomplete || (reload !== undefined && !holdsWork)}
        >
          {busy ? 'Saving...' : words.save}
        </button>
      </>
    )
  }
  return (
    <Dialog
      area={area}
      title={title}
      closeLabel={`Close ${thing} editor`}
      className="entry-dialog"
      bodyRef={body}
      busy={busy}
      hasUnsavedWork={holdsWork && !done}
      onClose={close}
      footer={footer()}
    >
      <Form id={formId} onSubmit={onSave}>
        <fieldset disabled={busy || isOpen || done || !canEdit} className="form">
          {children}
        </fieldset>
      </Form>
      {error && (
        <Alert retryLabel={`Reload ${thing}`} disabled={busy || waiting} onRetry={reload && askToReload}>
          {error} {isOpen && <small>These details are kept until the previous attempt is checked.</small>}
        </Alert>
      )}
    </Dialog>
  )
}
