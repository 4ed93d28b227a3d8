/*
 * Lists the tags of an account as an indented tree and lets the user rename or recolor one at a
 * time in a form below its row. Starting an edit takes a snapshot of the tag and the list
 * revision. Saving compares that snapshot with the latest tags, applies the change to them and
 * passes the old revision to the catalog. The form closes only after a successful save, so a
 * failed one keeps what was typed.
 */
import { type FormEvent, useRef, useState } from 'react'
import type { TagDefinition } from '../../../shared/mail/organizing.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Field } from '../../ui/Field.tsx'
import { showInView } from '../../ui/show-in-view.ts'
import { useTask } from '../../ui/use-task.ts'
import { TagColorPicker } from '../tags/TagColorPicker.tsx'
import { tagColorStyle } from '../tags/tag-colors.ts'
import { flattenTagTree, type TagRow, withTagAppearance } from '../tags/tag-list.ts'
import { useAccountTags } from '../tags/use-tags.ts'
import { useMail } from '../use-mail.ts'
import '../tags/tag-dialog.css'
import '../tags/tag-dot.css'
import './folder-settings.css'

/** A tag that is being edited. */
interface Edit {
  /** The tag before editing, and the revision of its list. */
  original: TagDefinition
  /**
   * Taken when the edit starts and passed to saveTags unchanged, even if the list has been updated
   * since.
   */
  revision: string
  name: string
  color: string
}

/**
 * Pixels for each level. Depth 3 is indented by 36 pixels, and from depth 5 on it stays at 60, so
 * that deep tags keep room for their name.
 */
const INDENT = 12
const MAX_INDENT = 5

export function TagSyncSettings({ scope }: { scope: string }) {
  const { catalog, state, tags } = useAccountTags(scope)
  const mailBusy = useMail((mail) => mail.actionBusy)
  const [edit, setEdit] = useState<Edit | null>(null)
  const { error, run: save, setError } = useTask()
  // The Edit button that opened the form, which gets the focus back when the form closes.
  const opener = useRef<HTMLButtonElement>(null)
  // Other mail actions lock the editor too, not only changes to the tags.
  const locked = mailBusy || catalog.locked
  // Undefined while nothing is edited. The keyword identifies the tag, since its name can change.
  const edited = edit?.original.keyword

  const startEdit = (original: TagDefinition, button: HTMLButtonElement) => {
    // A second click on Edit of the same tag closes the form. A click on another tag replaces the
    // current edit without saving it.
    if (edited === original.keyword) return close()
    opener.current = button
    setError('')
    setEdit({ original, revision: state.revision, name: original.name, color: original.color })
  }
  // Also clears the error, so that it doesn't remain without the form it belongs to.
  const close = () => {
    setEdit(null)
    setError('')
    opener.current?.focus({ preventScroll: true })
  }
  const submit = async () => {
    // The form can also be submitted with the Enter key, so the lock is checked here as well as on
    // the button.
    if (!edit || locked) return
    // withEdit is called inside the task, so that its error about a conflicting change is handled
    // like a failed save.
    const saved = await save(() => catalog.saveTags(withEdit(tags, edit), edit.revision), 'The tag could not be saved.')
    if (saved) close()
  }
  // The edit is dropped before the refresh because its snapshot and revision belong to the old
  // list.
  const reload = () => {
    close()
    catalog.refresh()
  }

  return (
    <>
      {flattenTagTree(tags).map((row) => (
        <div key={row.tag.keyword}>
          <TagSettingsRow row={row} locked={locked} onEdit={startEdit} />
          {edit && edited === row.tag.keyword && (
            <TagForm
              edit={edit}
              locked={locked}
              busy={state.busy}
              onChange={(change) => setEdit({ ...edit, ...change })}
              onCancel={close}
              onSubmit={submit}
            />
          )}
        </div>
      ))}
      {state.mode === 'checking' ? (
        <p role="status" className="settings-note">
          Loading tags…
        </p>
      ) : (
        tags.length === 0 && <p className="settings-note">No tags yet.</p>
      )}
      {(error || state.error) && (
        <Alert
          className="settings-note-row settings-error"
          retryLabel="Reload tags"
          onRetry={state.mode === 'unavailable' ? reload : undefined}
        >
          {error || state.error}
        </Alert>
      )}
    </>
  )
}

/** Returns the list with the edited tag. Throws if the tag was changed elsewhere in the meantime. */
function withEdit(tags: TagDefinition[], { original, name, color }: Edit): TagDefinition[] {
  const current = tags.find(({ keyword }) => keyword === original.keyword)
  // A deleted tag is caught here too: current is undefined then, and its name can't equal the
  // original one. If the tag was "Work" when the edit began and is "Office" now, saving stops
  // instead of overwriting the newer name.
  if (current?.name !== original.name || current.color !== original.color)
    throw new Error(
      'This tag changed while you were editing it. Cancel and reopen the tag to review the latest version.',
    )
  // The change is applied to the latest list, not to one from the start of the edit, so newer
  // changes to other tags are kept.
  return withTagAppearance(tags, original.keyword, name, color)
}

interface TagSettingsRowProps {
  row: TagRow
  locked: boolean
  /**
   * Receives the button as well, so that the focus can return to it later.
   */
  onEdit(tag: TagDefinition, button: HTMLButtonElement): void
}

function TagSettingsRow({ row: { tag, depth }, locked, onEdit }: TagSettingsRowProps) {
  return (
    <div className="settings-row settings-tag-row">
      <span className="tag-name" style={{ paddingInlineStart: Math.min(depth, MAX_INDENT) * INDENT }}>
        <i className="tag-dot" style={tagColorStyle(tag.color) as object} />
        <span>{tag.name}</span>
      </span>
      <button
        type="button"
        className="settings-link"
        aria-label={`Edit tag ${tag.name}`}
        disabled={locked}
        onClick={(event) => onEdit(tag, event.currentTarget)}
      >
        Edit
      </button>
    </div>
  )
}

interface TagFormProps {
  edit: Edit
  locked: boolean
  busy: boolean
  /**
   * Takes only the changed fields. The parent merges them into the edit, so typing a name keeps
   * the chosen color.
   */
  onChange(change: Partial<Edit>): void
  onCancel(): void
  onSubmit(): void
}

/**
 * The form holds no state of its own. Its label uses the original name and so stays the same while
 * the user types. Cancel is disabled only during a tag operation, whereas saving also needs an
 * unlocked list and a name that isn't just spaces.
 */
function TagForm({ edit: { original, name, color }, locked, busy, onChange, onCancel, onSubmit }: TagFormProps) {
  const submit = (event: FormEvent) => {
    // Without this, the browser would submit the form itself and reload the page.
    event.preventDefault()
    onSubmit()
  }
  return (
    <form ref={showInView} className="settings-tag-editor" aria-label={`Edit tag ${original.name}`} onSubmit={submit}>
      <Field label="Tag name">
        <input
          type="text"
          maxLength={80}
          // biome-ignore lint/a11y/noAutofocus: the user asked to edit it
          autoFocus
          disabled={locked}
          value={name}
          onChange={(event) => onChange({ name: event.target.value })}
        />
      </Field>
      <TagColorPicker
        name={name}
        color={color}
        disabled={locked}
        onChange={(newColor) => onChange({ color: newColor })}
      />
      <div className="button-row">
        <button type="button" disabled={busy} onClick={onCancel}>
          Cancel
        </button>
        <button type="submit" className="primary" disabled={locked || !name.trim()}>
          {busy ? 'Saving…' : 'Save tag'}
        </button>
      </div>
    </form>
  )
}
