import { type ReactNode, useId, useState } from 'react'
import { Alert } from '../Alert.tsx'
import { Confirmation } from '../Confirmation.tsx'
import { Dialog } from '../Dialog.tsx'
import { DiscardConfirmation } from '../DiscardConfirmation.tsx'
import { Field } from '../Field.tsx'
import { Form } from '../Form.tsx'
import { StatusLine } from '../StatusLine.tsx'
import type { ManagedItem, Manager, ManagerWords } from './use-manager.ts'
import './manager.css'

interface ManagerDialogProps<Item extends ManagedItem> {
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
  const { words, list, item, form, canEdit, busy, saving, error, doneMessage: done, choose, refresh } = manager
  const { maySave = true, mayDelete = item?.myRights.mayDelete === true && !item.isDefault } = props
  const { changed, values } = form
  const [deleting, setDeleting] = useState(props.deletes === true)
  const formId = useId()
  const name = words.label.toLowerCase()

  const leave = (go: () => void, discard: string, isHeld = changed) =>
    words.discardQuestion ? form.leave(go, { question: words.discardQuestion, discard }, isHeld) : go()
  const close = () => leave(onClose, 'Discard and close')
  const reload = () => {
    choose('')
    refresh()
  }
  const askToReload = () => leave(reload, 'Discard and reload', changed && !words.reloadsAtOnce)
  const note =
    props.note ?? (item?.isDefault ? `Choose another default before deleting this ${words.short}.` : words.onlyEmpty)
  const remove = async () => {
    await manager.send('delete')
    setDeleting(false)
  }
  const footer = () => {
    if (deleting && item)
      return (
        <Confirmation label={`Delete ${name}`} question={words.delete.question(item.name)}>
          <button type="button" disabled={busy} onClick={() => setDeleting(false)}>
            Keep {words.short}
          </button>
          <button type="button" className="danger" disabled={busy || !mayDelete} onClick={remove}>
            {words.delete.confirm}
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
            Delete empty {words.short}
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
            {saving ? words.saving : item ? words.save : `Create ${words.short}`}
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
            {(changed || words.unsaved) && (
              <p role="status" className="note manager-unsaved">
                {changed && (
                  <>
                    {words.unsaved}{' '}
                    <button type="button" className="link" onClick={() => choose(item?.id ?? '')}>
                      {words.discard}
                    </button>
                  </>
                )}
              </p>
            )}
            {item && words.default && <DefaultSetting {...props} item={item} words={words.default} />}
            {item && settings}
            {item && <p className="note">{note}</p>}
          </fieldset>
        </Form>
      )}
      {error && (
        <Alert retryLabel={words.reload} disabled={busy} onRetry={askToReload}>
          {error}
        </Alert>
      )}
      <StatusLine>{done}</StatusLine>
    </Dialog>
  )
}

function Choice<Item extends ManagedItem>({ manager, noteOf, options }: ManagerDialogProps<Item>) {
  const { words, list, item, form, choose } = manager
  return (
    <Field label={words.label}>
      <select
        aria-label={`${words.label} to manage`}
        value={item?.id ?? ''}
        disabled={form.changed}
        onChange={({ target }) => choose(target.value)}
      >
        <option value="">{list!.mayCreate ? words.create : words.choose}</option>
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

interface DefaultSettingProps<Item extends ManagedItem> extends ManagerDialogProps<Item> {
  item: Item
  words: NonNullable<ManagerWords['default']>
}

function DefaultSetting<Item extends ManagedItem>(props: DefaultSettingProps<Item>) {
  const { manager, mayBeDefault, item } = props
  const { make, is, other } = props.words
  return (
    <div className="manager-setting">
      <p>{item.isDefault ? is : other}</p>
      <button
        type="button"
        disabled={manager.form.changed || item.isDefault || !mayBeDefault}
        onClick={() => manager.send('default')}
      >
        {make}
      </button>
    </div>
  )
}
