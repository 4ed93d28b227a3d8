/*
 * Shows a dialog for one tag of an account, looked up by keyword in the list from useAccountTags.
 * The name and color stay in local state until the user submits. Renaming and deleting both go
 * through save, which hands the catalog a complete new tag list along with the revision seen when
 * the dialog opened. A successful save closes the dialog; otherwise it stays open and the task's
 * error appears in the status line.
 */
import { useState } from 'react'
import type { TagDefinition } from '../../../shared/mail/organizing.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Confirmation } from '../../ui/Confirmation.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { Field } from '../../ui/Field.tsx'
import { Form } from '../../ui/Form.tsx'
import { useShellSlots } from '../../ui/ShellSlot.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useTask } from '../../ui/use-task.ts'
import { useMail } from '../use-mail.ts'
import { TagColorPicker } from './TagColorPicker.tsx'
import { suggestTagColor, tagColorStyle } from './tag-colors.ts'
import { withTagAppearance } from './tag-list.ts'
import { useAccountTags } from './use-tags.ts'
import './tag-dialog.css'
import './tag-dot.css'

interface TagEditorPopoverProps {
  scope: string
  keyword: string
  onClose(): void
}

/** Renames, recolors or deletes a tag, or shows the messages that have it. */
export function TagEditorPopover({ scope, keyword, onClose }: TagEditorPopoverProps) {
  const mail = useMail()
  const slots = useShellSlots()
  const { catalog, state, tags, usedKeywords } = useAccountTags(scope)
  const tag = tags.find((tag) => tag.keyword === keyword)
  // There is no setter, so this keeps the tag and revision of the first render while the live list
  // goes on changing. The save step compares against it to notice changes made elsewhere.
  const [initial] = useState({ tag, revision: state.revision })
  // The name and color are seeded once. A later change to the list doesn't overwrite what the user
  // has typed.
  const [name, setName] = useState(tag?.name ?? '')
  const [color, setColor] = useState(tag?.color ?? suggestTagColor('').color)
  const [deleting, setDeleting] = useState(false)
  const { error, run } = useTask()
  // Blocks the fields and the buttons that write. Show mail and All tags stay usable, because they
  // change no definitions.
  const locked = mail.actionBusy || catalog.locked

  // The change is a function so that the new list is built only after the check below has passed.
  // The result is returned because deleting has a further step that must not run after a failure.
  const save = async (change: () => TagDefinition[], fallbackError: string) => {
    const saved = await run(async () => {
      // Also fails if the tag has disappeared. For example, if the dialog opened on "Work" and the
      // list now says "Jobs", this throws before anything is sent.
      if (!isSameTag(tag, initial.tag))
        throw new Error('This tag changed while you were editing it. Close and reopen it to see the latest version.')
      // Passes the revision from when editing started, not the current one, so that the catalog
      // can refuse an edit based on an older list.
      await catalog.saveTags(change(), initial.revision)
    }, fallbackError)
    if (saved) onClose()
    return saved
  }
  const rename = () => save(() => withTagAppearance(tags, keyword, name, color), 'The tag could not be saved.')
  const remove = async () => {
    const deleted = await save(() => withoutTag(tags, keyword, usedKeywords), 'The tag could not be deleted.')
    // A deleted tag may only be hidden, and the sidebar shows even a hidden tag while the message
    // list is filtered by it. Clearing the filter lets it disappear.
    if (deleted && mail.searchCriteria.keyword === keyword) mail.applySearch('', {})
  }
  const showMail = () => {
    mail.applySearch('', { keyword })
    slots?.closeNavigation()
    onClose()
  }

  const title = (
    <span className="tag-name">
      <i className="tag-dot" style={tag && (tagColorStyle(tag.color) as object)} />
      <span>{tag?.name ?? 'Tag'}</span>
    </span>
  )
  // The name is compared after trimming, so typing "Work " for "Work" doesn't enable the Save
  // button.
  const unchanged = name.trim() === tag?.name && color === tag.color
  return (
    <Dialog title={title} closeLabel="Close tag editor" className="tag-dialog" busy={state.busy} onClose={onClose}>
      <p>Rename it, change its color, or delete it.</p>
      {tag && (
        <>
          <button type="button" onClick={showMail}>
            Show mail with this tag
          </button>
          <Form className="tag-form" onSubmit={rename}>
            <Field label="Tag name">
              <input
                data-autofocus
                type="text"
                maxLength={80}
                value={name}
                disabled={locked}
                onChange={(event) => setName(event.target.value)}
              />
            </Field>
            <TagColorPicker name={name} color={color} disabled={locked} onChange={setColor} />
            {!deleting && (
              <div className="button-row">
                <button type="button" className="danger" disabled={locked} onClick={() => setDeleting(true)}>
                  Delete tag
                </button>
                <button
                  type="button"
                  onClick={() => {
                    // Nothing is saved on this path, so a typed name or a picked color is lost
                    // when the popover unmounts.
                    onClose()
                    mail.editTags()
                  }}
                >
                  All tags
                </button>
                <button type="submit" className="primary" disabled={locked || !name.trim() || unchanged}>
                  {state.busy ? 'Saving...' : 'Save'}
                </button>
              </div>
            )}
          </Form>
          {deleting && (
            <Confirmation label="Confirm delete" question={deleteQuestion(tag, tags)}>
              <button type="button" disabled={state.busy} onClick={() => setDeleting(false)}>
                Keep tag
              </button>
              <button type="button" className="danger" disabled={locked} onClick={remove}>
                {state.busy ? 'Deleting...' : 'Delete tag'}
              </button>
            </Confirmation>
          )}
        </>
      )}
      {!tag && <p role="status">This tag is no longer in your tag list.</p>}
      {state.mode === 'unavailable' && (
        <Alert retryLabel="Reload tags" onRetry={catalog.refresh}>
          {state.error || 'Tag definitions could not load.'}
        </Alert>
      )}
      {state.mode === 'synced' && !catalog.writable && <p>Synced tags are read only for this account.</p>}
      <StatusLine error={error} />
    </Dialog>
  )
}

function isSameTag(one?: TagDefinition, other?: TagDefinition): boolean {
  // A missing tag never counts as the same, not even as another missing one.
  if (!one || !other) return false
  // An undefined parent and an empty one both mean the top level. The hidden flag isn't compared,
  // so showing or hiding the tag elsewhere doesn't fail this check.
  return one.name === other.name && one.color === other.color && (one.parent ?? '') === (other.parent ?? '')
}

/**
 * Tags nested in it move up a level. A tag that loaded messages have would reappear immediately, so it is only hidden.
 */
function withoutTag(tags: TagDefinition[], keyword: string, usedKeywords: string[]): TagDefinition[] {
  // Undefined for a top-level tag, which makes its nested tags top-level too. If Acme is in
  // Clients and Clients is in Work, deleting Clients puts Acme in Work.
  const parent = tags.find((tag) => tag.keyword === keyword)?.parent
  return tags.flatMap((tag) => {
    // An empty array makes flatMap drop the tag, while an array with one element keeps it in
    // place.
    if (tag.keyword === keyword) return usedKeywords.includes(keyword) ? [{ ...tag, hidden: true }] : []
    return [tag.parent === keyword ? { ...tag, parent } : tag]
  })
}

function deleteQuestion({ keyword, name }: TagDefinition, tags: TagDefinition[]): string {
  // Counts direct children only, since deeper tags keep their parent.
  const nested = tags.filter(({ parent }) => parent === keyword).length
  const moves = nested === 1 ? 'tag moves' : 'tags move'
  // Without nested tags the second entry is false and gets filtered out. With one it reads "Its 1
  // nested tag moves up a level."
  return [
    `Delete “${name}” from your tag list?`,
    nested > 0 && `Its ${nested} nested ${moves} up a level.`,
    'Mail that already has it keeps the tag on the server, so tagged mail you open can bring it back.',
    'To clear it from mail first, use Show mail with this tag, select the messages, then remove the tag.',
  ]
    .filter(Boolean)
    .join(' ')
}
