import { type FormEvent, useEffect, useId, useState } from 'react'
import type { ContactActionResult, ContactEditorView } from '../../../shared/contacts/contacts.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { useStore } from '../../lib/use-store.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Confirmation } from '../../ui/Confirmation.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { Form } from '../../ui/Form.tsx'
import { DiscardConfirmation } from '../../ui/DiscardConfirmation.tsx'
import { SegmentedControl } from '../../ui/SegmentedControl.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useForm } from '../../ui/use-form.ts'
import { useLatestRequest } from '../../ui/use-latest-request.ts'
import { useTask } from '../../ui/use-task.ts'
import { useContactAccount, useContacts } from '../use-contacts.ts'
import { Categories } from './Categories.tsx'
import { ContactMethods } from './ContactMethods.tsx'
import { type ContactForm, type EditedCard, formOf, newContact } from './contact-form.ts'
import { Dates } from './Dates.tsx'
import { GroupMemberPicker } from './GroupMemberPicker.tsx'
import { Identity } from './Identity.tsx'
import { NameParts } from './NameParts.tsx'
import { Notes } from './Notes.tsx'
import { Photos } from './Photos.tsx'
import { PostalAddresses } from './PostalAddresses.tsx'
import { saveEdits } from './save-edits.ts'
import './contact-editor.css'

interface ContactEditorDialogProps {
  /** Absent for a new contact. */
  id?: string
  kind: 'individual' | 'group'
  /** What a new contact begins with. */
  fields?: Partial<ContactForm>
  onClose(): void
}

export function ContactEditorDialog({ id, kind, fields, onClose }: ContactEditorDialogProps) {
  const contacts = useContacts()
  const { source, accountId } = useContactAccount()
  const { data: card, error, run, retry } = useLatestRequest<ContactEditorView>('Contact could not load.')
  const [uid] = useState(() => `urn:uuid:${randomUuid()}`)
  const [reloads, setReloads] = useState(0)
  useEffect(() => {
    if (id) run((signal) => source.editor(accountId, id, signal))
  }, [source, accountId, id, run])

  const ready = useStore(contacts, ({ booksLoaded }) => booksLoaded)
  const booksError = useStore(contacts, (state) => state.booksError)
  if (!id && ready) {
    const { books, view } = contacts.state
    const blank = { ...newContact(books, view.bookId, kind), ...fields }
    return <Editor card={{ uid }} initial={blank} onClose={onClose} />
  }
  if (card) {
    const reload = async () => {
      await retry()
      setReloads((count) => count + 1)
    }
    // A card that did not change either is shown anew, without what was typed.
    const key = `${reloads} ${card.revision}`
    return <Editor key={key} card={card} initial={card} onReload={reload} reloadError={error} onClose={onClose} />
  }
  return (
    <Dialog title={`${id ? 'Edit' : 'New'} ${nameOf(kind)}`} closeLabel="Close contact editor" onClose={onClose}>
      {error || booksError ? (
        <Alert onRetry={id ? retry : contacts.refresh}>{error || booksError}</Alert>
      ) : (
        <StatusLine busy>Loading contact…</StatusLine>
      )}
    </Dialog>
  )
}

type Section = 'contact' | 'more' | 'photo'

interface EditorProps {
  card: EditedCard & { uid?: string }
  initial: ContactForm
  /** Reads the stored contact again, and drops what was typed. */
  onReload?(): void
  reloadError?: string
  onClose(): void
}

function Editor({ card, initial, onReload, reloadError, onClose }: EditorProps) {
  const contacts = useContacts()
  const { source, accountId } = useContactAccount()
  const formId = useId()
  const form = useForm(() => formOf(initial))
  const [section, setSection] = useState<Section>('contact')
  const [invalid, setInvalid] = useState(false)
  const [deleting, setDeleting] = useState(false)
  const preparing = useTask()
  const { busy, error, run } = useTask()
  const { values, changed } = form
  const isGroup = values.contactKind === 'group'
  const thing = nameOf(values.contactKind)
  const isNew = card.id === undefined

  const send = async (write: () => Promise<ContactActionResult>, told: (id: string) => void) => {
    setInvalid(false)
    let result: ContactActionResult | undefined
    const done = await run(async () => {
      result = await write()
    }, 'The contact could not be saved.')
    setDeleting(false)
    if (!done || !result) return
    onClose()
    told(result.id)
  }
  const edited = isNew ? { uid: card.uid } : { id: card.id, revision: card.revision }
  const save = () =>
    send(
      () => saveEdits(source, accountId, { card: edited, shown: form.initialValues, typed: values }),
      (id) => contacts.handleSaved(id, isNew ? values : undefined),
    )
  const remove = (shown: EditedCard & { id: string }) =>
    send(
      () => source.save(accountId, { kind: 'delete', ...shown }),
      () => contacts.handleDeleted(),
    )
  const close = () => form.leave(onClose, { question: 'Discard unsaved changes?', discard: 'Discard edits' })
  const showInvalid = (event: FormEvent) => {
    // The browser cannot point at what is not shown.
    event.preventDefault()
    setInvalid(true)
    // Each invalid field tells of itself; the first is the one to begin with.
    const first = event.currentTarget.querySelector<HTMLElement>(':is(input, select, textarea):invalid')
    if (first === event.target) reveal(first, setSection)
  }
  const missing = missingIn(values)
  const unsaved = missing ? <span className="what-is-missing">{missing}</span> : changed && 'Unsaved changes'
  return (
    <Dialog
      title={`${isNew ? 'New' : 'Edit'} ${thing}`}
      closeLabel="Close contact editor"
      className="contact-editor"
      busy={busy}
      hasUnsavedWork={changed}
      onClose={close}
      footer={
        deleting && edited.id !== undefined ? (
          <Confirmation label={`Delete ${thing}`} question={deleteQuestion(isGroup)}>
            <button type="button" disabled={busy} onClick={() => setDeleting(false)}>
              Keep {thing}
            </button>
            <button type="button" className="danger" disabled={busy} onClick={() => remove(edited)}>
              Delete {thing} permanently
            </button>
          </Confirmation>
        ) : (
          <>
            <DiscardConfirmation form={form} disabled={busy} />
            {!isNew && (
              <button type="button" className="danger" disabled={busy} onClick={() => setDeleting(true)}>
                Delete {thing}
              </button>
            )}
            <StatusLine>{isNew || changed ? unsaved : 'No unsaved changes.'}</StatusLine>
            <button type="button" disabled={busy} onClick={close}>
              Cancel
            </button>
            <button
              type="submit"
              form={formId}
              className="primary"
              aria-busy={busy}
              disabled={busy || preparing.busy || missing !== '' || (!isNew && !changed)}
            >
              {busy ? 'Saving…' : `Save ${thing}`}
            </button>
          </>
        )
      }
    >
      <Form id={formId} onSubmit={save} onInvalidCapture={showInvalid}>
        <fieldset disabled={busy} className="form">
          <Identity form={form} id={card.id} onPhoto={() => setSection('photo')} />
          <SegmentedControl<Section>
            label={isGroup ? 'Group sections' : 'Contact sections'}
            options={[
              { value: 'contact', label: isGroup ? 'Members' : 'Contact info' },
              { value: 'more', label: 'More details' },
              { value: 'photo', label: 'Photo' },
            ]}
            value={section}
            onChange={setSection}
          />
          {/* All stay in the form, so that nothing is saved unchecked. */}
          <div className="form" data-section="contact" hidden={section !== 'contact'}>
            {isGroup ? (
              <GroupMemberPicker
                id={card.id}
                ownUid={card.uid}
                members={values.members ?? []}
                onChange={(members) => form.change({ members })}
              />
            ) : (
              <ContactMethods form={form} />
            )}
          </div>
          <div className="form" data-section="more" hidden={section !== 'more'}>
            {!isGroup && <NameParts form={form} />}
            <PostalAddresses form={form} />
            <Dates form={form} />
            <Notes form={form} />
            <Categories form={form} />
          </div>
          <div className="form" data-section="photo" hidden={section !== 'photo'}>
            <Photos form={form} preparing={preparing} />
          </div>
        </fieldset>
      </Form>
      {(invalid || error || reloadError) && (
        <Alert retryLabel="Discard edits & reload contact" disabled={busy} onRetry={invalid ? undefined : onReload}>
          {invalid ? 'Check the highlighted field before saving.' : error || reloadError}
        </Alert>
      )}
    </Dialog>
  )
}

/** What it still takes to save it. */
function missingIn({ name, addressBookIds }: ContactForm): string {
  if (!name.trim()) return 'Enter a name to save.'
  return addressBookIds.length === 0 ? 'Choose an address book to save.' : ''
}

/** Opens all around the field, and leads there. */
function reveal(field: HTMLElement, show: (section: Section) => void): void {
  const section = field.closest<HTMLElement>('[data-section]')?.dataset.section
  if (section) show(section as Section)
  for (let each: Element | null = field; each; each = each.parentElement)
    if (each instanceof HTMLDetailsElement) each.open = true
  requestAnimationFrame(() => field.focus())
}

function deleteQuestion(isGroup: boolean): string {
  return isGroup
    ? 'Delete this group? Its member contacts will be kept.'
    : 'Delete this contact from all its address books? This cannot be undone here.'
}

function nameOf(kind: string): string {
  return kind === 'group' ? 'group' : 'contact'
}
