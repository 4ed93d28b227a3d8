import { type ReactNode, useId, useState } from 'react'
import { Alert } from '../Alert.tsx'
import { Confirmation } from '../Confirmation.tsx'
import { Dialog } from '../Dialog.tsx'
import { Field } from '../Field.tsx'
import { Form } from '../Form.tsx'
import { LeaveQuestion } from '../LeaveQuestion.tsx'
import { StatusLine } from '../StatusLine.tsx'
import type { Managed, Manager } from './use-manager.ts'
import './manager.css'

interface ManagerDialogProps<Item extends Managed> {
  manager: Manager<Item, { name: string }>
  area?: string
  title: string
  closeLabel: string
  className?: string
  /** What it is all for. */
  intro?: ReactNode
  /** What is special about some of the list, behind their names. */
  noteOf?(item: Item): string
  /** The chosen one can become the default. */
  mayBeDefault: boolean
  /** What else is set for the chosen one. */
  settings?: ReactNode
  onClose(): void
  /** The fields. */
  children: ReactNode
}

/** Makes, names and deletes calendars or address books. Questions stand in place of its buttons. */
export function ManagerDialog<Item extends Managed>(props: ManagerDialogProps<Item>) {
  const { manager, area, title, closeLabel, className, intro, settings, onClose, children } = props
  const { words, list, item, form, isNamed, busy, saving, error, done, choose, refresh } = manager
  const { changed, values, leave } = form
  const [deleting, setDeleting] = useState(false)
  const formId = useId()
  const name = words.label.toLowerCase()

  const close = () => leave(onClose, { question: words.discardQuestion, discard: 'Discard and close' })
  const reload = () => {
    choose('')
    refresh()
  }
  const askToReload = () =>
    leave(reload, { question: words.discardQuestion, discard: 'Discard and reload' }, changed && !words.reloadsAtOnce)
  const remove = async () => {
    await manager.send('delete')
    setDeleting(false)
  }
  const footer = () => {
    if (deleting && item)
      return (
        <Confirmation label={`Delete ${name}`} question={`Delete the empty ${name} "${item.name}"?`}>
          <button type="button" disabled={busy} onClick={() => setDeleting(false)}>
            Keep {words.short}
          </button>
          <button type="button" className="danger" disabled={busy} onClick={remove}>
            Confirm delete {words.short}
          </button>
        </Confirmation>
      )
    if (form.leaving) return <LeaveQuestion form={form} disabled={busy} />
    return (
      <>
        {item && (
          <button
            type="button"
            className="danger aside"
            disabled={busy || changed || item.isDefault || !item.myRights.mayDelete}
            onClick={() => setDeleting(true)}
          >
            Delete empty {words.short}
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
            {saving ? 'Saving...' : item ? words.save : `Create ${words.short}`}
          </button>
        )}
      </>
    )
  }
  return (
    <Dialog {...{ area, title, closeLabel, className, busy }} holdsWork={changed} onClose={close} footer={footer()}>
      {intro}
      {!list && busy && <StatusLine busy>Loading {name}s...</StatusLine>}
      {list && (
        <Form id={formId} onSubmit={manager.save}>
          <fieldset className="form" disabled={busy}>
            <Choice {...props} />
            {isNamed && children}
            {changed && (
              <button type="button" className="link" onClick={() => choose(item?.id ?? '')}>
                {words.discard}
              </button>
            )}
            {item && <DefaultSetting {...props} item={item} />}
            {item && settings}
            {item && (
              <p className="note">
                {item.isDefault ? `Choose another default before deleting this ${words.short}.` : words.onlyEmpty}
              </p>
            )}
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

function Choice<Item extends Managed>({ manager, noteOf }: ManagerDialogProps<Item>) {
  const { words, list, item, form, choose } = manager
  return (
    <Field label={words.label}>
      <select
        aria-label={`${words.label} to manage`}
        value={item?.id ?? ''}
        disabled={form.changed}
        onChange={({ target }) => choose(target.value)}
      >
        <option value="">{list!.mayCreate ? `Create a new ${words.label.toLowerCase()}` : words.choose}</option>
        {list!.items.map((one) => (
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

function DefaultSetting<Item extends Managed>(props: ManagerDialogProps<Item> & { item: Item }) {
  const { manager, mayBeDefault, item } = props
  const { make, is, other } = manager.words.default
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
