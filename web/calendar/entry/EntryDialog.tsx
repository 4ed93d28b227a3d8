import { type ReactNode, useId, useRef, useState } from 'react'
import { notifyCalendarChanged } from '../../events/calendar-changed.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Confirmation } from '../../ui/Confirmation.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { DiscardConfirmation } from '../../ui/DiscardConfirmation.tsx'
import { Form } from '../../ui/Form.tsx'
import type { FormState } from '../../ui/use-form.ts'
import { useScrollMemory } from '../../ui/use-scroll-memory.ts'
import type { EntryEditor } from './use-entry-editor.ts'
import './entry-dialog.css'

interface EntryDialogProps {
  editor: Pick<EntryEditor<unknown, object, never>, 'busy' | 'error' | 'isUnconfirmed' | 'reload'> & {
    form: Pick<
      FormState<{ title: string; calendarIds: string[] }>,
      'values' | 'changed' | 'leave' | 'pendingLeave' | 'keepEditing'
    >
  }
  /** "event" or "task", as in "Close event editor" and "Reload event". */
  entryName: string
  /** The section that the dialog belongs to, shown above the title. */
  area: string
  title: string
  /** Where the scroll position of a long form is remembered. */
  scrollMemory: { scope: string; area: string; key: string }
  labels: { save: string; remove: string; removalQuestion: string; removalLabel?: string; reloadPrompt?: string }
  /** Options for both saving and deleting, shown next to the buttons. */
  options?: ReactNode
  canEdit?: boolean
  /** Whether another change of the entry is still running, such as an upload. */
  isWaiting?: boolean
  /** Whether closing the dialog would discard something. By default, this is true if the form has changed. */
  hasUnsavedWork?: boolean
  /** Whether the entry has been saved and only a message is left to read. */
  isFinished?: boolean
  onSave(): void
  /** Undefined for a new entry. */
  onRemove?(): Promise<unknown>
  onClose(): void
  children: ReactNode
}

const DISCARD = { question: 'Discard unsaved changes?', discard: 'Discard edits' }

/** The dialog of the event editor and the task editor. Confirmations replace its buttons. */
export function EntryDialog(props: EntryDialogProps) {
  const {
    editor,
    entryName,
    area,
    title,
    scrollMemory,
    labels,
    canEdit = true,
    isWaiting = false,
    isFinished = false,
    children,
  } = props
  const { form, busy, error, isUnconfirmed, reload } = editor
  const { hasUnsavedWork = form.changed, options, onSave, onRemove, onClose } = props
  const [isConfirmingRemoval, setIsConfirmingRemoval] = useState(false)
  const formId = useId()
  const body = useRef<HTMLDivElement>(null)
  useScrollMemory(body, scrollMemory.scope, scrollMemory.area, scrollMemory.key, { ready: !busy && !error })

  const leave: typeof form.leave = (...args) => {
    // Only one confirmation can be shown.
    setIsConfirmingRemoval(false)
    form.leave(...args)
  }
  const closeEditor = () => {
    onClose()
    // A change may have been saved even if it was reported as failed.
    if (error) notifyCalendarChanged()
  }
  const close = () => leave(closeEditor, DISCARD, hasUnsavedWork && !isFinished)
  const remove = async () => {
    await onRemove?.()
    setIsConfirmingRemoval(false)
  }
  const confirmReload = () =>
    leave(() => void reload?.(), { ...DISCARD, question: labels.reloadPrompt ?? DISCARD.question })
  const isIncomplete = !form.values.title.trim() || form.values.calendarIds.length === 0
  const optionFields = options && (
    <fieldset className="entry-choice" disabled={busy || isUnconfirmed}>
      {options}
    </fieldset>
  )
  const footer = () => {
    if (isFinished || !canEdit)
      return (
        <button type="button" className="primary" disabled={busy} onClick={close}>
          Done
        </button>
      )
    if (isConfirmingRemoval)
      return (
        <Confirmation label={labels.remove} question={labels.removalQuestion}>
          {optionFields}
          <button type="button" disabled={busy} onClick={() => setIsConfirmingRemoval(false)}>
            Keep editing
          </button>
          <button type="button" className="danger" disabled={busy} onClick={remove}>
            {labels.removalLabel ?? 'Delete permanently'}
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
            disabled={busy || isWaiting || isUnconfirmed}
            onClick={() => setIsConfirmingRemoval(true)}
          >
            {labels.remove}
          </button>
        )}
        {optionFields}
        <button type="button" disabled={busy} onClick={close}>
          Cancel
        </button>
        <button
          type="submit"
          form={formId}
          className="primary"
          aria-busy={busy}
          disabled={busy || isWaiting || isIncomplete || (reload !== undefined && !hasUnsavedWork)}
        >
          {busy ? 'Saving...' : labels.save}
        </button>
      </>
    )
  }
  return (
    <Dialog
      area={area}
      title={title}
      closeLabel={`Close ${entryName} editor`}
      className="entry-dialog"
      bodyRef={body}
      busy={busy}
      hasUnsavedWork={hasUnsavedWork && !isFinished}
      onClose={close}
      footer={footer()}
    >
      <Form id={formId} onSubmit={onSave}>
        {/* Otherwise, Orca reads out each field that is enabled again, but not the error. */}
        <fieldset inert={busy} disabled={busy || isUnconfirmed || isFinished || !canEdit} className="form">
          {children}
        </fieldset>
      </Form>
      {error && (
        <Alert retryLabel={`Reload ${entryName}`} disabled={busy || isWaiting} onRetry={reload && confirmReload}>
          {error} {isUnconfirmed && <small>These details are kept until the previous attempt is checked.</small>}
        </Alert>
      )}
    </Dialog>
  )
}
