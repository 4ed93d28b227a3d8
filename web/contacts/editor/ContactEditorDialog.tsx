/*
 * Creates, edits and deletes contacts and groups. `ContactEditorDialog` gets the starting values,
 * either by loading the contact or from the address books for a new one, and then renders
 * `Editor`, which owns the form. A new key remounts `Editor` when the contact is reloaded, which
 * is how fresh values reach the form. Saving passes the initial and the current values to
 * `saveEdits`, while deleting calls the source directly. Both go through `runAction`, which closes
 * the dialog before it informs the contacts store.
 */
import { type FormEvent, useEffect, useId, useState } from 'react'
import type { ContactAction, ContactActionResult, ContactEditorView } from '../../../shared/contacts/contacts.ts'
import { isClientErrorExcept, UnconfirmedWrite } from '../../api/unconfirmed-write.ts'
import { randomUuid } from '../../lib/random-id.ts'
import { useStore } from '../../lib/use-store.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Confirmation } from '../../ui/Confirmation.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { DiscardConfirmation } from '../../ui/DiscardConfirmation.tsx'
import { Form } from '../../ui/Form.tsx'
import { SegmentedControl } from '../../ui/SegmentedControl.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { showInView } from '../../ui/show-in-view.ts'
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
  /** Undefined for a new contact. */
  id?: string
  /**
   * Decides the kind of a new contact and the title while loading. Once the form is open, the kind
   * comes from its values.
   */
  kind: 'individual' | 'group'
  /** Initial values for a new contact. */
  fields?: Partial<ContactForm>
  onClose(): void
}

export function ContactEditorDialog({ id, kind, fields, onClose }: ContactEditorDialogProps) {
  const contacts = useContacts()
  const { source, accountId } = useContactAccount()
  const { data: card, error, run, retry } = useLatestRequest<ContactEditorView>('Contact could not load.')
  // Created once per dialog, so repeated attempts to save a new contact use the same uid. A call
  // in the render body would give a new one each time.
  const [uid] = useState(() => `urn:uuid:${randomUuid()}`)
  const [reloads, setReloads] = useState(0)
  useEffect(() => {
    // A new contact has nothing to load. It waits for the address books instead.
    if (id) run((signal) => source.editor(accountId, id, signal))
  }, [source, accountId, id, run])

  // Both are needed for a new contact, whose initial values depend on the list of books. Without
  // the books, the dialog below shows their error or the loading line.
  const booksLoaded = useStore(contacts, ({ booksLoaded }) => booksLoaded)
  const booksError = useStore(contacts, (state) => state.booksError)
  if (!id && booksLoaded) {
    const { books, view } = contacts.state
    // `fields` comes last, so the caller's values replace the defaults.
    const initial = { ...newContact(books, view.bookId, kind), ...fields }
    return <Editor card={{ uid }} initial={initial} onClose={onClose} />
  }
  if (card) {
    // The old editor stays visible while this runs. An error is passed to it as `reloadError`, so
    // a failed reload is shown there and not in the loading dialog.
    const reload = async () => {
      await retry()
      setReloads((count) => count + 1)
    }
    // The number of reloads resets the form even if the contact is unchanged.
    const key = `${reloads} ${card.revision}`
    return <Editor key={key} card={card} initial={card} onReload={reload} reloadError={error} onClose={onClose} />
  }
  return (
    <Dialog title={`${id ? 'Edit' : 'New'} ${kindLabelOf(kind)}`} closeLabel="Close contact editor" onClose={onClose}>
      {error || booksError ? (
        <Alert onRetry={id ? retry : contacts.refresh}>{error || booksError}</Alert>
      ) : (
        <StatusLine busy>Loading contact…</StatusLine>
      )}
    </Dialog>
  )
}

/**
 * These values must equal the `data-section` attributes in the form, because `revealField` casts
 * the attribute to this type without a check.
 */
type Section = 'contact' | 'more' | 'photo'

interface EditorProps {
  /**
   * A missing `id` marks a new contact. Then `uid` identifies it.
   */
  card: EditedCard & { uid?: string }
  initial: ContactForm
  /** Loads the contact again and discards the edits. */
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
  // Set by a failed browser validation. Its message takes precedence over a save or reload error,
  // and the retry button is hidden meanwhile.
  const [isInvalid, setIsInvalid] = useState(false)
  // Replaces the footer with the question before deleting.
  const [isDeleting, setIsDeleting] = useState(false)
  // A task of its own, because preparing a photo should block saving but leave the fields usable.
  // `busy` below locks the whole form.
  const preparing = useTask()
  const { busy, error, run } = useTask()
  // Must outlive a single attempt: as long as it holds a request, the fields are disabled, so the
  // values can't drift from what was sent. It is used just for new contacts.
  const [creation] = useState(
    () => new UnconfirmedWrite<ContactAction, ContactActionResult>(isClientErrorExcept('CONTACT_UNCERTAIN')),
  )
  const isUnconfirmed = creation.request !== undefined
  const { values, changed } = form
  const isGroup = values.contactKind === 'group'
  const kindLabel = kindLabelOf(values.contactKind)
  const isNew = card.id === undefined

  // Runs a save or delete. If it fails, the dialog stays open with the edits and shows the error.
  // The result is passed out through a variable, as `run` itself just tells whether the task
  // succeeded.
  const runAction = async (write: () => Promise<ContactActionResult>, onSuccess: (id: string) => void) => {
    setIsInvalid(false)
    let result: ContactActionResult | undefined
    const done = await run(async () => {
      result = await write()
    }, 'The contact could not be saved.')
    // Also reached after a failed delete, which brings back the normal footer.
    setIsDeleting(false)
    if (!done || !result) return
    onClose()
    onSuccess(result.id)
  }
  // For an existing contact, the loaded revision goes along with the id, both when saving and when
  // deleting.
  const editedCard = isNew ? { uid: card.uid } : { id: card.id, revision: card.revision }
  // Stands in for `source.save` within `saveEdits`. A new contact goes through `creation`, and the
  // callback saves the request it is given, not `action`, since the two need not be the same.
  // Changes to an existing contact are sent directly.
  const write: typeof source.save = (account, action) =>
    isNew ? creation.send(action, (request) => source.save(account, request)) : source.save(account, action)
  // `shown` is what the form started with and `typed` what it has now, so `saveEdits` can tell
  // which fields were edited. The typed values are handed to the store for a new contact only.
  const save = () =>
    runAction(
      () =>
        saveEdits({ save: write, editor: source.editor }, accountId, {
          card: editedCard,
          shown: form.initialValues,
          typed: values,
        }),
      (id) => contacts.handleSaved(id, isNew ? values : undefined),
    )
  const remove = (target: EditedCard & { id: string }) =>
    runAction(
      () => source.save(accountId, { kind: 'delete', ...target }),
      () => contacts.handleDeleted(),
    )
  // Used by Cancel and the dialog's own close button. After a save or delete, `onClose` is called
  // directly, since there is nothing left to ask about.
  const close = () => form.leave(onClose, { question: 'Discard unsaved changes?', discard: 'Discard edits' })
  // Listens in the capture phase, because `invalid` events don't bubble. The selector names the
  // field types since a fieldset with an invalid field also matches `:invalid` and would come
  // first.
  const showInvalid = (event: FormEvent) => {
    // The browser can't show its message if the field is hidden.
    event.preventDefault()
    setIsInvalid(true)
    // This event is fired for each invalid field. Only the first one gets the focus.
    const first = event.currentTarget.querySelector<HTMLElement>(':is(input, select, textarea):invalid')
    if (first === event.target) revealField(first, setSection)
  }
  // Not empty means that Save is disabled. The text takes the place of "Unsaved changes" in the
  // footer.
  const missingText = missingFieldText(values)
  const changeStatus = missingText ? (
    <span className="what-is-missing">{missingText}</span>
  ) : (
    changed && 'Unsaved changes'
  )
  return (
    <Dialog
      title={`${isNew ? 'New' : 'Edit'} ${kindLabel}`}
      closeLabel="Close contact editor"
      className="contact-editor"
      busy={busy}
      hasUnsavedWork={changed}
      onClose={close}
      footer={
        isDeleting && editedCard.id !== undefined ? (
          <Confirmation label={`Delete ${kindLabel}`} question={deleteQuestion(isGroup)}>
            <button type="button" disabled={busy} onClick={() => setIsDeleting(false)}>
              Keep {kindLabel}
            </button>
            <button type="button" className="danger" disabled={busy} onClick={() => remove(editedCard)}>
              Delete {kindLabel} permanently
            </button>
          </Confirmation>
        ) : (
          <>
            <DiscardConfirmation form={form} disabled={busy} />
            {!isNew && (
              <button type="button" className="danger" disabled={busy} onClick={() => setIsDeleting(true)}>
                Delete {kindLabel}
              </button>
            )}
            <StatusLine>{isNew || changed ? changeStatus : 'No unsaved changes.'}</StatusLine>
            <button type="button" disabled={busy} onClick={close}>
              Cancel
            </button>
            <button
              type="submit"
              form={formId}
              className="primary"
              aria-busy={busy}
              disabled={busy || preparing.busy || missingText !== '' || (!isNew && !changed)}
            >
              {busy ? 'Saving…' : `Save ${kindLabel}`}
            </button>
          </>
        )
      }
    >
      <Form id={formId} onSubmit={save} onInvalidCapture={showInvalid}>
        <fieldset disabled={busy || isUnconfirmed} className="form">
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
          {/* Hidden sections stay in the form, so that their fields are validated as well. */}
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
          {/* "Change photo" is far above it on a phone. */}
          <div
            ref={section === 'photo' ? showInView : undefined}
            className="form"
            data-section="photo"
            hidden={section !== 'photo'}
          >
            <Photos form={form} preparing={preparing} />
          </div>
        </fieldset>
      </Form>
      {(isInvalid || error || reloadError) && (
        <Alert retryLabel="Discard edits & reload contact" disabled={busy} onRetry={isInvalid ? undefined : onReload}>
          {isInvalid ? 'Check the highlighted field before saving.' : error || reloadError}{' '}
          {isUnconfirmed && <small>These details are kept until the previous attempt is checked.</small>}
        </Alert>
      )}
    </Dialog>
  )
}

/** Explains why the contact can't be saved yet. */
function missingFieldText({ name, addressBookIds }: ContactForm): string {
  // A name of spaces counts as missing. If the address book is missing too, the name is asked for
  // first.
  if (!name.trim()) return 'Enter a name to save.'
  return addressBookIds.length === 0 ? 'Choose an address book to save.' : ''
}

/** Shows the section with the field, opens all `<details>` around it and moves the focus there. */
function revealField(field: HTMLElement, setSection: (section: Section) => void): void {
  // Fields above the sections, such as those in `Identity`, have no such ancestor, and the current
  // section stays open.
  const section = field.closest<HTMLElement>('[data-section]')?.dataset.section
  if (section) setSection(section as Section)
  // Starts at the field and goes up to the root, so nested `<details>` are all opened.
  for (let each: Element | null = field; each; each = each.parentElement)
    if (each instanceof HTMLDetailsElement) each.open = true
  // A hidden element can't take the focus. The frame gives React time to show the section first.
  requestAnimationFrame(() => field.focus())
}

function deleteQuestion(isGroup: boolean): string {
  return isGroup
    ? 'Delete this group? Its member contacts will be kept.'
    : 'Delete this contact from all its address books? This cannot be undone here.'
}

/**
 * Kinds other than "group", for example "individual", are all called "contact".
 */
function kindLabelOf(kind: string): string {
  return kind === 'group' ? 'group' : 'contact'
}
