/*
 * Edits tag definitions and, when opened for a message, also that message's tags. One form serves
 * both creating and editing: it edits when it holds a keyword under "editing" and creates
 * otherwise. Definitions are saved through the account's catalog, assignments through the mail
 * store, and both run in one shared task, so they report errors in the same status line. The
 * revision noted when editing starts travels with the form and is handed back on saving.
 */
import { useRef } from 'react'
import type { TagDefinition } from '../../../shared/mail/organizing.ts'
import { Dialog } from '../../ui/Dialog.tsx'
import { DiscardConfirmation } from '../../ui/DiscardConfirmation.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useForm } from '../../ui/use-form.ts'
import { useTask } from '../../ui/use-task.ts'
import { accountSource } from '../../workspace/account.ts'
import { useSource } from '../../workspace/use-workspace.ts'
import { useMail } from '../use-mail.ts'
import { createTag } from './create-tag.ts'
import { TagDiscoveryDialog } from './TagDiscoveryDialog.tsx'
import { EMPTY_FORM, TagFields, type TagForm } from './TagFields.tsx'
import { TagRows } from './TagRows.tsx'
import { TagSyncPanel } from './TagSyncPanel.tsx'
import { suggestTagColor } from './tag-colors.ts'
import { setTagParent, withTagAppearance } from './tag-list.ts'
import { tagScope, useAccountTags, useListedTagScope } from './use-tags.ts'
import './tag-dialog.css'
import './tag-dot.css'

/** Edits the tags of one message. Without a message, it manages the account's tags. */
export function TagCatalogDialog({ messageId }: { messageId?: string }) {
  const mail = useMail()
  const source = useSource()
  // The opened message is preferred because it may not be among the loaded rows. Without an id,
  // neither lookup matches, so the message stays undefined.
  const message = mail.message?.id === messageId ? mail.message : mail.rows.find(({ id }) => id === messageId)
  const listedScope = useListedTagScope()
  // The message decides the account. If there is none, or it has left the loaded list, the account
  // of the list is used.
  const scope = message ? tagScope(source, message) : listedScope
  const account = useAccountTags(scope)
  const { catalog, state, tags } = account
  const formState = useForm(EMPTY_FORM)
  const { values: form, reset: setForm } = formState
  const nameField = useRef<HTMLInputElement>(null)
  const { busy: isSaving, error, run: save, setError } = useTask()
  const inCatalog = messageId === undefined
  // Locking stops edits, while being busy also disables "Done". A catalog that is locked but not
  // busy can therefore still be closed.
  const locked = mail.actionBusy || catalog.locked
  const busy = mail.actionBusy || state.busy
  // Managing the catalog needs no permission on a message. Otherwise, the message must still be
  // loaded and allow tagging.
  const taggable = inCatalog || (message !== undefined && mail.canTag(message))

  // Takes a function instead of a finished list, so that an exception thrown while computing the
  // list also ends up as the task's error.
  const saveTags = (change: () => TagDefinition[], fallbackError = 'Tag definitions could not be saved.') =>
    save(async () => catalog.saveTags(change()), fallbackError)
  const apply = (keyword: string, value: boolean) =>
    save(() => mail.setTag(keyword, value, messageId), 'The tag could not be saved.')

  const submit = async () => {
    // The color is settled before the task starts. Only a missing one is replaced by the
    // suggestion for the name.
    const color = form.color ?? suggestTagColor(form.name).color
    const saved = await save(async () => {
      if (form.editing) {
        const { keyword, revision } = form.editing
        const updatedTags = withTagAppearance(tags, keyword, form.name, color)
        // The parent is set on the list that already has the new name and color, so that one save
        // covers all three. The revision is the one from when editing began, or undefined after it
        // was dropped for a reloaded list.
        await catalog.saveTags(setTagParent(updatedTags, keyword, form.parent), revision)
      } else {
        const keyword = await createTag(account, form.name, color, form.parent)
        // The tag must exist first, because its keyword comes from creating it.
        if (!inCatalog) await mail.setTag(keyword, true, messageId)
      }
      // Before the task ends. Otherwise, "Done" could ask for a moment whether to discard the saved tag.
      setForm(EMPTY_FORM)
    }, 'The tag could not be saved.')
    // Only after success, so that the next tag can be typed right away. After a failure, the form
    // keeps its values.
    if (saved) nameField.current?.focus()
  }
  // Replaces the whole form and clears the error, which belonged to the previous content.
  const fill = (next: TagForm) => {
    setForm(next)
    setError('')
  }

  const close = () => {
    const prompt = { question: 'Discard unsaved changes?', discard: 'Discard edits' }
    // No question is asked during a save, as the form still holds the values being saved.
    formState.leave(() => mail.editTags(false), prompt, !isSaving && isUnsaved(form, tags))
  }
  // The scan is offered only if this account's source can page through tagged mail. Its key is the
  // scope, so another account starts with fresh progress.
  const scanSource = accountSource(source, scope)
  return (
    <Dialog
      title={inCatalog ? 'Manage tags' : 'Message tags'}
      closeLabel="Close tags"
      className="tag-dialog"
      busy={busy}
      onClose={close}
      footer={
        formState.pendingLeave ? (
          <DiscardConfirmation form={formState} disabled={busy} />
        ) : (
          <button type="button" disabled={busy} onClick={close}>
            Done
          </button>
        )
      }
    >
      <p>{message?.subject ?? 'Organize mail without moving it.'}</p>
      {!inCatalog && !message && (
        <p role="status">This message is no longer in the loaded list. Close this window and reopen the message.</p>
      )}
      <TagSyncPanel {...account} onReview={() => fill(withoutRevision(form))} onDiscard={() => fill(EMPTY_FORM)} />
      <TagRows
        tags={tags}
        message={message}
        inCatalog={inCatalog}
        locked={locked}
        taggable={taggable && !mail.actionBusy}
        onApply={apply}
        onArrange={saveTags}
        onEdit={({ keyword, name, color, parent = '' }) => {
          // Remembers the revision of the list that the user sees now, not the one current at
          // saving. A tag without a parent gets an empty string, as the form expects.
          fill({ name, color, parent, editing: { keyword, revision: state.revision } })
          nameField.current?.focus()
        }}
      />
      <TagFields
        nameField={nameField}
        form={form}
        tags={tags}
        locked={locked || (!form.editing && !taggable)}
        submitText={form.editing ? 'Save appearance' : inCatalog ? 'Create tag' : 'Create and apply'}
        onChange={fill}
        onSubmit={submit}
      />
      {inCatalog && scanSource?.tagPage && (
        <TagDiscoveryDialog key={scope} source={scanSource} catalog={catalog} disabled={catalog.locked} />
      )}
      <p className="note">
        Tag assignments are saved on the mail server.{' '}
        {state.mode === 'synced'
          ? 'Names, colors, nesting, order, and sidebar visibility sync privately for this account.'
          : `Names, colors, nesting, order, and sidebar visibility stay on this device${catalog.supported ? ' until sync is enabled' : ''}.`}{' '}
        Drag a tag before another to reorder it within that group, or use the arrow buttons. Choose a parent under Edit
        to nest it. Selecting a parent filters only that tag, not its children. Open tagged mail or scan this account to
        discover existing tags.
      </p>
      <StatusLine error={error} />
    </Dialog>
  )
}

/** On phones, the button that saves the tag is out of sight, so people only press "Done". */
function isUnsaved({ name, color, parent, editing }: TagForm, tags: TagDefinition[]): boolean {
  // A new tag counts as unsaved once its name has more than spaces. A chosen color or parent alone
  // is dropped without asking.
  if (!editing) return name.trim() !== ''
  const tag = tags.find(({ keyword }) => keyword === editing.keyword)
  // If the edited tag no longer exists, there is nothing to compare with and closing does not ask.
  // A missing parent equals the form's empty string.
  return tag !== undefined && (name !== tag.name || color !== tag.color || parent !== (tag.parent ?? ''))
}

/** Keeps what the user has typed but drops the revision, so that it can be saved with the reloaded list. */
function withoutRevision(form: TagForm): TagForm {
  // The keyword stays, so the form remains in editing mode and does not create a second tag.
  return form.editing ? { ...form, editing: { keyword: form.editing.keyword } } : form
}
