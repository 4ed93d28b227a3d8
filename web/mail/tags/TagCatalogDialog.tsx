import { type ComponentProps, type DragEvent, type MouseEvent, type RefObject, useRef, useState } from 'react'
import type { TagDefinition } from '../../../shared/mail/organizing.ts'
import type { MailMessage } from '../../api/message.ts'
import { Dialog } from '../../ui/Dialog.tsx'
import { DiscardConfirmation } from '../../ui/DiscardConfirmation.tsx'
import { Field } from '../../ui/Field.tsx'
import { Form } from '../../ui/Form.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useForm } from '../../ui/use-form.ts'
import { useTask } from '../../ui/use-task.ts'
import { accountSource } from '../../workspace/account.ts'
import { useSource } from '../../workspace/use-workspace.ts'
import { useMail } from '../use-mail.ts'
import { createTag } from './create-tag.ts'
import { TagColorPicker } from './TagColorPicker.tsx'
import { TagDiscoveryDialog } from './TagDiscoveryDialog.tsx'
import { TagSyncPanel } from './TagSyncPanel.tsx'
import { suggestTagColor, tagColorStyle } from './tag-colors.ts'
import {
  flattenTagTree,
  moveTagBefore,
  setTagParent,
  type TagRow,
  tagDescendants,
  withTagAppearance,
} from './tag-list.ts'
import { tagScope, useAccountTags, useListedTagScope } from './use-tags.ts'
import './tag-dialog.css'
import './tag-dot.css'

const INDENT = 14
const MAX_INDENTED_DEPTH = 5

/** The values of the form at the end of the dialog. */
interface TagForm {
  name: string
  /** Undefined until the user picks one. Until then the name suggests it. */
  color?: string
  parent: string
  /**
   * The tag being edited, and the revision of the list when editing started. Undefined when creating a tag. Without a
   * revision, the current list is used.
   */
  editing?: { keyword: string; revision?: string }
}

const EMPTY_FORM: TagForm = { name: '', parent: '' }

/** Edits the tags of one message. Without a message, it manages the account's tags. */
export function TagCatalogDialog({ messageId }: { messageId?: string }) {
  const mail = useMail()
  const source = useSource()
  const message = mail.message?.id === messageId ? mail.message : mail.rows.find(({ id }) => id === messageId)
  const listedScope = useListedTagScope()
  const scope = message ? tagScope(source, message) : listedScope
  const account = useAccountTags(scope)
  const { catalog, state, tags } = account
  const formState = useForm(EMPTY_FORM)
  const { values: form, reset: setForm } = formState
  const nameField = useRef<HTMLInputElement>(null)
  const { busy: isSaving, error, run: save, setError } = useTask()
  const inCatalog = messageId === undefined
  const locked = mail.actionBusy || catalog.locked
  const busy = mail.actionBusy || state.busy
  const taggable = inCatalog || (message !== undefined && mail.canTag(message))

  const saveTags = (change: () => TagDefinition[], fallbackError = 'Tag definitions could not be saved.') =>
    save(async () => catalog.saveTags(change()), fallbackError)
  const apply = (keyword: string, value: boolean) =>
    save(() => mail.setTag(keyword, value, messageId), 'The tag could not be saved.')

  const submit = async () => {
    const color = form.color ?? suggestTagColor(form.name).color
    const saved = await save(async () => {
      if (form.editing) {
        const { keyword, revision } = form.editing
        const updatedTags = withTagAppearance(tags, keyword, form.name, color)
        await catalog.saveTags(setTagParent(updatedTags, keyword, form.parent), revision)
      } else {
        const keyword = await createTag(account, form.name, color, form.parent)
        if (!inCatalog) await mail.setTag(keyword, true, messageId)
      }
      // Before the task ends. Otherwise, "Done" could ask for a moment whether to discard the saved tag.
      setForm(EMPTY_FORM)
    }, 'The tag could not be saved.')
    if (saved) nameField.current?.focus()
  }
  const fill = (next: TagForm) => {
    setForm(next)
    setError('')
  }

  const close = () => {
    const prompt = { question: 'Discard unsaved changes?', discard: 'Discard edits' }
    formState.leave(() => mail.editTags(false), prompt, !isSaving && isUnsaved(form, tags))
  }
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
  if (!editing) return name.trim() !== ''
  const tag = tags.find(({ keyword }) => keyword === editing.keyword)
  return tag !== undefined && (name !== tag.name || color !== tag.color || parent !== (tag.parent ?? ''))
}

/** Keeps what the user has typed but drops the revision, so that it can be saved with the reloaded list. */
function withoutRevision(form: TagForm): TagForm {
  return form.editing ? { ...form, editing: { keyword: form.editing.keyword } } : form
}

interface TagRowsProps {
  tags: TagDefinition[]
  message?: MailMessage
  inCatalog: boolean
  locked: boolean
  taggable: boolean
  onApply(keyword: string, value: boolean): void
  onArrange(change: () => TagDefinition[], fallbackError?: string): Promise<boolean>
  onEdit(tag: TagDefinition): void
}

function TagRows(props: TagRowsProps) {
  const { tags, message, inCatalog, locked, taggable, onApply, onArrange, onEdit } = props
  /** The keyword of the tag before which the dragged one would be dropped. */
  const [target, setTarget] = useState<string>()
  if (tags.length === 0) return <p>No tags discovered yet. Create your first one below.</p>
  const drop = (event: DragEvent, target: string) => {
    event.preventDefault()
    const dragged = event.dataTransfer.getData('text/plain')
    onArrange(() => moveTagBefore(tags, dragged, target), 'The tag could not be moved.')
  }
  const dropTarget = (keyword: string) => ({
    onDragOver: (event: DragEvent) => {
      event.preventDefault()
      setTarget(keyword)
    },
    onDrop: (event: DragEvent) => drop(event, keyword),
  })
  return (
    <ul className="tag-rows">
      {flattenTagTree(tags).map(({ tag, depth }) => (
        <li
          key={tag.keyword}
          className={tag.keyword === target ? 'drop-before' : undefined}
          style={{ paddingInlineStart: Math.min(depth, MAX_INDENTED_DEPTH) * INDENT }}
          {...(inCatalog && !locked && dropTarget(tag.keyword))}
        >
          {inCatalog ? (
            // Not the whole row. Otherwise, a button is dragged instead of clicked if the mouse moves a little.
            <TagName
              tag={tag}
              draggable={!locked}
              onDragStart={({ dataTransfer }) => {
                dataTransfer.effectAllowed = 'move'
                dataTransfer.setData('text/plain', tag.keyword)
              }}
              onDragEnd={() => setTarget(undefined)}
            />
          ) : (
            <label>
              <input
                type="checkbox"
                aria-label={`Apply tag ${tag.name}`}
                checked={message?.keywords[tag.keyword] === true}
                disabled={!taggable}
                onChange={(event) => onApply(tag.keyword, event.target.checked)}
              />
              <TagName tag={tag} />
            </label>
          )}
          <IconButton
            name="file-pen-line"
            label={`Edit tag ${tag.name}`}
            disabled={locked}
            onClick={() => onEdit(tag)}
          />
          {inCatalog && <ArrangeButtons tag={tag} tags={tags} locked={locked} onArrange={onArrange} />}
        </li>
      ))}
    </ul>
  )
}

function TagName({ tag: { name, color }, ...span }: { tag: TagDefinition } & ComponentProps<'span'>) {
  return (
    <span {...span} className="tag-name">
      <i className="tag-dot" style={tagColorStyle(color) as object} />
      <span>{name}</span>
    </span>
  )
}

interface ArrangeButtonsProps extends Pick<TagRowsProps, 'tags' | 'locked' | 'onArrange'> {
  tag: TagDefinition
}

function ArrangeButtons({ tag, tags, locked, onArrange }: ArrangeButtonsProps) {
  const { keyword, name, hidden, parent = '' } = tag
  const siblings = tags.filter((other) => (other.parent ?? '') === parent)
  const index = siblings.indexOf(tag)
  const [above, below] = [siblings[index - 1], siblings[index + 1]]
  const toggleLabel = hidden ? 'Show' : 'Hide'
  /**
   * Keeps the focus on the button while its row moves. If the row can't move any further, the row's first enabled
   * button gets the focus.
   */
  const move = async ({ currentTarget: button }: MouseEvent<HTMLButtonElement>, change: () => TagDefinition[]) => {
    const row = button.closest('li')
    await onArrange(change)
    const next = button.disabled ? row?.querySelector<HTMLElement>(':enabled') : button
    next?.focus()
  }
  const toggle = () =>
    onArrange(() => tags.map((other) => (other === tag ? { ...other, hidden: hidden ? undefined : true } : other)))
  return (
    <>
      <IconButton
        name="chevron-up"
        label={`Move ${name} up`}
        disabled={locked || !above}
        onClick={(event) => above && move(event, () => moveTagBefore(tags, keyword, above.keyword))}
      />
      <IconButton
        name="chevron-down"
        label={`Move ${name} down`}
        disabled={locked || !below}
        onClick={(event) => below && move(event, () => moveTagBefore(tags, below.keyword, keyword))}
      />
      <button
        type="button"
        className="quiet"
        aria-label={`${toggleLabel} tag ${name} in sidebar`}
        disabled={locked}
        onClick={toggle}
      >
        {toggleLabel}
      </button>
    </>
  )
}

interface TagFieldsProps {
  nameField: RefObject<HTMLInputElement | null>
  form: TagForm
  tags: TagDefinition[]
  locked: boolean
  submitText: string
  onChange(form: TagForm): void
  onSubmit(): void
}

function TagFields({ nameField, form, tags, locked, submitText, onChange, onSubmit }: TagFieldsProps) {
  const { name, parent, editing } = form
  const descendants = editing ? tagDescendants(tags, editing.keyword) : new Set<string>()
  const parents = flattenTagTree(tags).filter(({ tag }) => !descendants.has(tag.keyword))
  return (
    <Form className="tag-form" onSubmit={onSubmit}>
      <h3>{editing ? 'Tag appearance' : 'New tag'}</h3>
      <Field label="Tag name">
        <input
          ref={nameField}
          type="text"
          maxLength={80}
          placeholder="For example, Follow up"
          value={name}
          disabled={locked}
          onChange={(event) => onChange({ ...form, name: event.target.value })}
        />
      </Field>
      <Field label="Parent tag">
        <select
          value={parent}
          disabled={locked}
          onChange={(event) => onChange({ ...form, parent: event.target.value })}
        >
          <option value="">None (top level)</option>
          {parents.map(({ tag, depth }: TagRow) => (
            <option key={tag.keyword} value={tag.keyword}>
              {'\u3000'.repeat(depth)}
              {tag.name}
            </option>
          ))}
        </select>
      </Field>
      <TagColorPicker
        name={name}
        color={form.color ?? suggestTagColor(name).color}
        disabled={locked}
        onChange={(color) => onChange({ ...form, color })}
      />
      <div className="button-row">
        {editing && (
          <button type="button" onClick={() => onChange(EMPTY_FORM)}>
            Cancel edit
          </button>
        )}
        <button type="submit" className="primary" disabled={locked || !name.trim()}>
          {submitText}
        </button>
      </div>
    </Form>
  )
}
