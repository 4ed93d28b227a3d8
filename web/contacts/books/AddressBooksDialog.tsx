import { useEffect, useId, useState } from 'react'
import type { AddressBookAction, AddressBookManagerView } from '../../../shared/contacts.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Confirmation } from '../../ui/Confirmation.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { Field } from '../../ui/Field.tsx'
import { Form } from '../../ui/Form.tsx'
import { LeaveQuestion } from '../../ui/LeaveQuestion.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { SharingDialog } from '../../ui/sharing/SharingDialog.tsx'
import { useForm } from '../../ui/use-form.ts'
import { useLatestRequest } from '../../ui/use-latest-request.ts'
import { useTask } from '../../ui/use-task.ts'
import { useContactAccount, useContacts } from '../use-contacts.ts'
import { BOOK_SHARING } from './book-sharing.ts'
import './address-books.css'

const DONE: Record<AddressBookAction['kind'], string> = {
  create: 'Address book saved.',
  rename: 'Address book saved.',
  default: 'Default address book updated.',
  delete: 'Empty address book deleted.',
}

/** Makes, names, shares and deletes address books. */
export function AddressBooksDialog({ onClose }: { onClose(): void }) {
  const contacts = useContacts()
  const { source, accountId } = useContactAccount()
  const list = useLatestRequest<AddressBookManagerView>('Address books could not load.')
  const { answer: view, run: load } = list
  const [bookId, setBookId] = useState('')
  const form = useForm({ name: '' })
  const { busy, error, run, setError } = useTask()
  const [done, setDone] = useState('')
  const [question, setQuestion] = useState<'delete' | 'share'>()
  const formId = useId()
  useEffect(() => {
    load((signal) => source.bookManager(accountId, signal))
  }, [source, accountId, load])

  const book = view?.items.find(({ id }) => id === bookId)
  const { changed, values } = form
  const choose = (id: string, among = view) => {
    setBookId(id)
    form.show({ name: among?.items.find((one) => one.id === id)?.name ?? '' })
    setQuestion(undefined)
    setError('')
    setDone('')
  }
  const reload = async () => {
    choose('')
    contacts.booksChanged()
    await load((signal) => source.bookManager(accountId, signal))
  }
  const send = async (action: AddressBookAction) => {
    setDone('')
    const sent = await run(async () => {
      const { id } = await source.manageBook(accountId, action)
      contacts.booksChanged()
      const next = await source.bookManager(accountId)
      await load(async () => next)
      choose(next.items.some((one) => one.id === id) ? id : '', next)
    }, 'The address book could not be changed.')
    setQuestion(undefined)
    if (sent) setDone(DONE[action.kind])
  }
  /** What is done next names the state that the sharing has left. */
  const shared = () => {
    contacts.booksChanged()
    load((signal) => source.bookManager(accountId, signal))
  }
  const on = () => ({ state: view!.state, id: bookId, expectedName: book!.name })
  const save = () =>
    send(
      book ? { kind: 'rename', name: values.name, ...on() } : { kind: 'create', state: view!.state, name: values.name },
    )
  const close = () => form.leave(onClose, { question: 'Discard unsaved name edits?', discard: 'Discard and close' })
  const named = book !== undefined || view?.mayCreate === true

  return (
    <Dialog
      title="Address books"
      closeLabel="Close address books"
      busy={busy}
      holdsWork={changed}
      onClose={close}
      footer={
        question === 'delete' && book ? (
          <Confirmation label="Delete address book" question={`Delete the empty address book "${book.name}"?`}>
            <button type="button" disabled={busy} onClick={() => setQuestion(undefined)}>
              Keep book
            </button>
            <button type="button" className="danger" disabled={busy} onClick={() => send({ kind: 'delete', ...on() })}>
              Confirm delete book
            </button>
          </Confirmation>
        ) : (
          <>
            <LeaveQuestion form={form} disabled={busy} />
            {book && (
              <button
                type="button"
                className="danger"
                disabled={busy || changed || book.isDefault || !book.myRights.mayDelete}
                onClick={() => setQuestion('delete')}
              >
                Delete empty book
              </button>
            )}
            <button type="button" disabled={busy} onClick={close}>
              Done
            </button>
            {named && (
              <button
                type="submit"
                form={formId}
                className="primary"
                aria-busy={busy}
                disabled={busy || !changed || !values.name.trim()}
              >
                {busy ? 'Saving...' : book ? 'Save name' : 'Create book'}
              </button>
            )}
          </>
        )
      }
    >
      <p>Organize contacts into books. Your default book is selected when you create a contact.</p>
      {!view && list.busy && <StatusLine busy>Loading address books...</StatusLine>}
      {view && (
        <Form id={formId} onSubmit={save}>
          <Field label="Address book">
            <select
              aria-label="Address book to manage"
              value={bookId}
              disabled={busy || changed}
              onChange={(event) => choose(event.target.value)}
            >
              <option value="">{view.mayCreate ? 'Create a new address book' : 'Choose an address book'}</option>
              {view.items.map(({ id, name, isDefault }) => (
                <option key={id} value={id}>
                  {name}
                  {isDefault && ' (Default)'}
                </option>
              ))}
            </select>
          </Field>
          {named && (
            <Field label="Name">
              <input
                type="text"
                required
                aria-label="Address book name"
                maxLength={255}
                disabled={busy}
                {...form.text('name')}
              />
            </Field>
          )}
          {changed && (
            <button type="button" className="link" disabled={busy} onClick={form.discard}>
              Discard name edits
            </button>
          )}
          {book && (
            <>
              <div className="book-setting">
                <p>{book.isDefault ? 'Default for new contacts.' : 'Use this book as the default for new contacts.'}</p>
                <button
                  type="button"
                  disabled={busy || changed || book.isDefault || !book.myRights.mayWrite}
                  onClick={() => send({ kind: 'default', ...on() })}
                >
                  Make default
                </button>
              </div>
              {book.myRights.mayRead && book.myRights.mayShare && (
                <div className="book-setting">
                  <p>Choose who can read or edit this address book.</p>
                  <button type="button" disabled={busy || changed} onClick={() => setQuestion('share')}>
                    Manage address-book sharing
                  </button>
                </div>
              )}
              <p className="note">
                {book.isDefault
                  ? 'Choose another default before deleting this book.'
                  : 'Only empty books can be deleted. Move contacts to another book first.'}
              </p>
            </>
          )}
        </Form>
      )}
      {(error || list.error) && (
        <Alert
          action={
            <button type="button" disabled={busy} onClick={reload}>
              Discard edits & reload books
            </button>
          }
        >
          {error || list.error}
        </Alert>
      )}
      <StatusLine>{done}</StatusLine>
      {question === 'share' && book && (
        <SharingDialog
          kind={BOOK_SHARING}
          source={source.bookSharing(accountId)}
          id={book.id}
          onClose={() => setQuestion(undefined)}
          onSaved={shared}
        />
      )}
    </Dialog>
  )
}
