/*
 * Shows a dialog in which people choose an item from a list, edit it, make it the default or
 * delete it. The `manager` owns the list, the selected item, the form and the requests, while this
 * component keeps just one state of its own: whether it is asking about a deletion. That state and
 * the form's pending leave decide which of three footers is shown. Closing and reloading pass
 * through one helper, so that edits aren't dropped without a question where the texts provide one.
 */
import { type ReactNode, useId, useState } from 'react'
import { Alert } from '../Alert.tsx'
import { Confirmation } from '../Confirmation.tsx'
import { Dialog } from '../Dialog.tsx'
import { DiscardConfirmation } from '../DiscardConfirmation.tsx'
import { Field } from '../Field.tsx'
import { Form } from '../Form.tsx'
import { StatusLine } from '../StatusLine.tsx'
import type { ManagedItem, Manager, ManagerTexts } from './use-manager.ts'
import './manager.css'

interface ManagerDialogProps<Item extends ManagedItem> {
  /**
   * The form needs at least a `name`, because the submit button stays disabled while the trimmed
   * name is empty.
   */
  manager: Manager<Item, { name: string }>
  area?: string
  title: string
  closeLabel: string
  className?: string
  /** An introduction above the list. */
  intro?: ReactNode
  /** Returns a note that is shown after an item's name. */
  noteOf?(item: Item): string
  /** The options of the item selection, if they need more than a plain list. */
  options?: ReactNode
  /**
   * A further condition for saving, beside a change and a name. It counts as true if left out, and
   * it guards both the button and the form's submit handler, since Enter in a field can submit
   * too.
   */
  maySave?: boolean
  /** Whether the selected item can become the default. */
  mayBeDefault?: boolean
  /** Whether the selected item can be deleted. */
  mayDelete?: boolean
  /** Whether the dialog was opened to delete the item. */
  deletes?: boolean
  /** A note about the selected item. */
  note?: string
  /** More settings of the selected item. */
  settings?: ReactNode
  onClose(): void
  /** The form fields. */
  children: ReactNode
}

/** Creates, renames and deletes calendars, address books or folders. Confirmations replace its buttons. */
export function ManagerDialog<Item extends ManagedItem>(props: ManagerDialogProps<Item>) {
  const { manager, area, title, closeLabel, className, intro, settings, onClose, children } = props
  const { texts, list, item, form, canEdit, busy, saving, error, doneMessage, choose, refresh } = manager
  // Without the prop, an item can be deleted if its rights say so and it isn't the default. A
  // caller that passes `mayDelete` replaces both conditions, not just one.
  const { maySave = true, mayDelete = item?.myRights.mayDelete === true && !item.isDefault } = props
  const { changed, values } = form
  // The prop gives only the first value. Changing it later doesn't open or close the confirmation
  // while the dialog stays mounted.
  const [deleting, setDeleting] = useState(props.deletes === true)
  const formId = useId()
  const noteId = useId()
  // Used inside sentences, where an "s" is added for the plural: the label "Folder" gives "Loading
  // folders...".
  const name = texts.label.toLowerCase()

  // Without a `discardQuestion`, `go` runs at once, even with changes. With one, `form.leave` gets
  // the action and the question, and the footer shows the confirmation while the leave is pending.
  const leave = (go: () => void, discard: string, hasChanges = changed) =>
    texts.discardQuestion ? form.leave(go, { question: texts.discardQuestion, discard }, hasChanges) : go()
  const close = () => leave(onClose, 'Discard and close')
  const reload = () => {
    choose('')
    refresh()
  }
  // With `reloadsImmediately`, the form is told that there are no changes, so edits don't hold up
  // the reload.
  const askToReload = () => leave(reload, 'Discard and reload', changed && !texts.reloadsImmediately)
  // A note from the caller wins, even an empty one, since `??` only skips null and undefined. Next
  // comes the reason why a default can't be deleted.
  const note =
    props.note ?? (item?.isDefault ? `Choose another default before deleting this ${texts.short}.` : texts.onlyEmpty)
  // The confirmation stays until the request has settled, with its buttons disabled while the
  // manager is busy. The result isn't looked at here: errors show up through the manager's
  // `error`.
  const remove = async () => {
    await manager.send('delete')
    setDeleting(false)
  }
  // Called as a function, not rendered as a component. A component defined in here would be a new
  // type at each render, so React would recreate the buttons and they would lose the focus.
  const footer = () => {
    // Needs an item as well: if the dialog opens for a deletion before the item is there, the
    // usual buttons show until it arrives. Any change in the form also ends this state.
    if (deleting && item)
      return (
        <Confirmation label={`Delete ${name}`} question={texts.delete.question(item.name)}>
          {/* Otherwise, people who can't see the note don't learn why the other button is disabled. */}
          <button
            type="button"
            disabled={busy}
            aria-describedby={mayDelete ? undefined : noteId}
            onClick={() => setDeleting(false)}
          >
            Keep {texts.short}
          </button>
          <button type="button" className="danger" disabled={busy || !mayDelete} onClick={remove}>
            {texts.delete.confirm}
          </button>
        </Confirmation>
      )
    if (form.pendingLeave) return <DiscardConfirmation form={form} disabled={busy} />
    return (
      <>
        {item && (
          <button
            type="button"
            className="danger aside"
            disabled={busy || changed || !mayDelete}
            onClick={() => setDeleting(true)}
          >
            Delete empty {texts.short}
          </button>
        )}
        <button type="button" disabled={busy} onClick={close}>
          Done
        </button>
        {canEdit && (
          <button
            type="submit"
            form={formId}
            className="primary"
            aria-busy={saving}
            disabled={busy || !changed || !maySave || !values.name.trim()}
          >
            {saving ? texts.saving : item ? texts.save : `Create ${texts.short}`}
          </button>
        )}
      </>
    )
  }
  return (
    <Dialog
      {...{ area, title, closeLabel, className, busy }}
      hasUnsavedWork={changed}
      onClose={close}
      footer={footer()}
    >
      {intro}
      {!list && busy && <StatusLine busy>Loading {name}s...</StatusLine>}
      {list && (
        <Form id={formId} onSubmit={() => changed && maySave && manager.save()} onChange={() => setDeleting(false)}>
          <fieldset className="form" disabled={busy}>
            <Choice {...props} />
            {canEdit && children}
            {(changed || texts.unsaved) && (
              <p role="status" className="note manager-unsaved">
                {changed && (
                  <>
                    {texts.unsaved}{' '}
                    <button type="button" className="link" onClick={() => choose(item?.id ?? '')}>
                      {texts.discard}
                    </button>
                  </>
                )}
              </p>
            )}
            {item && texts.default && <DefaultSetting {...props} item={item} texts={texts.default} />}
            {item && settings}
            {item && (
              <p id={noteId} className="note">
                {note}
              </p>
            )}
          </fieldset>
        </Form>
      )}
      {error && (
        <Alert retryLabel={texts.reload} disabled={busy} onRetry={askToReload}>
          {error}
        </Alert>
      )}
      <StatusLine>{doneMessage}</StatusLine>
    </Dialog>
  )
}

/**
 * Must only be rendered once the list has loaded, which the `!` after `list` relies on. The empty
 * value stands for no item and reads as "create" or "choose", depending on `mayCreate`. While the
 * form has changes, the selection is disabled, so people save or discard before switching. Custom
 * `options` replace the items but not the empty option, and `noteOf` isn't used then.
 */
function Choice<Item extends ManagedItem>({ manager, noteOf, options }: ManagerDialogProps<Item>) {
  const { texts, list, item, form, choose } = manager
  return (
    <Field label={texts.label}>
      <select
        aria-label={`${texts.label} to manage`}
        value={item?.id ?? ''}
        disabled={form.changed}
        onChange={({ target }) => choose(target.value)}
      >
        <option value="">{list!.mayCreate ? texts.create : texts.choose}</option>
        {options ??
          list!.items.map((one) => (
            <option key={one.id} value={one.id}>
              {one.name}
              {one.isDefault && ' (Default)'}
              {noteOf?.(one)}
            </option>
          ))}
      </select>
    </Field>
  )
}

/**
 * Narrows the props: both the item and the texts for the default are certain here, because the
 * dialog renders this part only if it has them.
 */
interface DefaultSettingProps<Item extends ManagedItem> extends ManagerDialogProps<Item> {
  item: Item
  texts: NonNullable<ManagerTexts['default']>
}

/**
 * A missing `mayBeDefault` disables the button, so callers have to allow this explicitly, unlike
 * `maySave`. Unsaved changes disable it too. It doesn't check `busy`, because the surrounding
 * `fieldset` disables it then.
 */
function DefaultSetting<Item extends ManagedItem>(props: DefaultSettingProps<Item>) {
  const { manager, mayBeDefault, item } = props
  const { defaultNote, hint, buttonLabel } = props.texts
  return (
    <div className="manager-setting">
      <p>{item.isDefault ? defaultNote : hint}</p>
      <button
        type="button"
        disabled={manager.form.changed || item.isDefault || !mayBeDefault}
        onClick={() => manager.send('default')}
      >
        {buttonLabel}
      </button>
    </div>
  )
}
