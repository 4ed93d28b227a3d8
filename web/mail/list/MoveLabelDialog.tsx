/*
 * Renders the dialog that moves messages or changes their labels, either for the open message or
 * for all checked ones. Candidate folders come from the mail controller and are narrowed by rights
 * and role, then by the chosen source or the labels already applied. Changes go through `run`,
 * which freezes the displayed values, saves, and closes the dialog if the save reports success;
 * otherwise the dialog stays open and shows the error. In label mode a name field can replace the
 * list, and `newLabel` tells which of the two is active: null means the list.
 */
import { type KeyboardEvent, useRef, useState } from 'react'
import type { MailFolder } from '../../api/source.ts'
import { isComposing } from '../../lib/is-composing.ts'
import { Dialog } from '../../ui/Dialog.tsx'
import { Field } from '../../ui/Field.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useTask } from '../../ui/use-task.ts'
import { folderOptions } from '../folder-options.tsx'
import type { MailController } from '../store/mail-controller.ts'
import { useMail } from '../use-mail.ts'
import './move-label-dialog.css'

interface MoveLabelDialogProps {
  mode: 'move' | 'label'
  /** For the checked messages instead of the open one. */
  bulk?: boolean
  onClose(): void
}

const EXPLANATIONS = {
  move: 'Move out of the chosen folder and into the destination. Other labels stay attached.',
  label: 'Add a label without moving the message out of its current folder.',
}
const BULK_EXPLANATIONS = {
  move: 'Each selected message leaves the folder you are viewing and goes to the destination. Other labels stay attached.',
  label: 'Add a label to every selected message without moving them.',
}

export function MoveLabelDialog({ mode, bulk = false, onClose }: MoveLabelDialogProps) {
  const mail = useMail()
  const moves = mode === 'move'
  // Empty in bulk mode, where there is no single message to ask. No label is then left out for
  // being applied already, and `removable` is empty too.
  const memberships = bulk || !mail.selectedMessage ? [] : mail.messageMemberships(mail.selectedMessage)
  const { busy, error, run: save } = useTask()
  const current = {
    count: mail.checkedRows.length,
    candidates: bulk ? mail.bulkOrganizeMailboxes : mail.messageMailboxes,
  }
  // While saving, keep the old values: the messages leave the list before their move is confirmed.
  const [saved, setSaved] = useState(current)
  const { count, candidates } = busy ? saved : current
  const memberFolders = candidates.filter(({ id }) => memberships.includes(id))
  // The folders that the message can be taken out of. Drafts is excluded here and in `isTarget`,
  // so it is offered neither as a source nor as a destination.
  const removable = memberFolders.filter((folder) => folder.myRights.mayRemoveItems && folder.role !== 'drafts')

  // The folder to move from. Search results have no common one.
  const [from, setFrom] = useState(() => {
    // This initializer runs only on mount, so opening another folder later does not change the
    // source.
    if (bulk) return mail.searching ? '' : mail.folder
    return sourceFolderOf(mail, memberFolders)
  })
  const [target, setTarget] = useState('')
  const [newLabel, setNewLabel] = useState<string | null>(null)
  // A ref, because the running save reads and writes it and no render depends on it. It holds only
  // the last created label: after a failed attempt with "Tax", trying "Taxes" creates a second
  // label.
  const created = useRef({ name: '', id: '' })

  // When moving, only the source is excluded, so a folder that already contains the message
  // remains possible. When labeling, folders with a role and labels that the message already has
  // are excluded.
  const isPossible = ({ id, role }: MailFolder) => (moves ? id !== from : !role && !memberships.includes(id))
  const canChoose = (folder: MailFolder) => isTarget(folder) && isPossible(folder)
  // Decides whether the list is shown and whether the choice is valid. The list itself gets all
  // candidates with the same predicate, so both follow one rule.
  const targets = candidates.filter(canChoose)
  // The bulk call takes no source, while the single one is given `from` even when a label is added
  // or removed. Removing is offered for a single message only.
  const apply = (kind: 'move' | 'add' | 'remove', id: string) =>
    bulk && kind !== 'remove' ? mail.bulkOrganize(kind, id) : mail.organize(kind, id, from)
  const run = async (change: () => Promise<void>, fallbackError: string) => {
    // Must happen before the save starts. The title then still says "Move 3 messages" when the
    // checked rows have already left the list.
    setSaved(current)
    if (await save(change, fallbackError)) onClose()
  }
  const choose = () => run(() => apply(moves ? 'move' : 'add', target), 'The change could not be saved.')
  // In bulk mode the first checked message stands for all of them: its origin decides where a new
  // label is created and whether creating one is offered.
  const [firstMessage] = bulk ? mail.checkedRows : [mail.selectedMessage]
  const originKey = firstMessage?.origin?.key
  const createAndAdd = () => {
    const name = newLabel?.trim()
    // Enter in the name field calls this without passing the disabled button, so a blank name has
    // to be stopped here as well.
    if (!name) return
    run(async () => {
      // If adding the label failed, the next attempt uses the label that was created.
      if (created.current.name !== name) created.current = { name, id: await mail.createLabel(name, originKey) }
      // Skipped if creating the label fails. `created` is then unchanged, and the next attempt
      // tries to create the label again.
      await apply('add', created.current.id)
    }, 'The label could not be applied.')
  }

  const title = titleOf(mode, bulk, count)
  const isNewLabel = newLabel !== null
  // A target counts only while it is still among the possible ones, as these can change while the
  // dialog is open. A new name must contain more than spaces.
  const isComplete = isNewLabel ? newLabel.trim() !== '' : targets.some(({ id }) => id === target)
  // The initial source can be a folder that messages may not be removed from. The button then
  // stays disabled until another source is chosen.
  const canLeave = bulk || !moves || removable.some(({ id }) => id === from)
  // The title "Labels" doesn't name an action, so this case has its own button text. Otherwise the
  // title serves as both.
  const submit = !bulk && !moves ? 'Add label' : title
  return (
    <Dialog
      title={title}
      closeLabel="Close organization dialog"
      busy={busy}
      onClose={onClose}
      footer={
        <>
          <button type="button" disabled={busy} onClick={onClose}>
            Cancel
          </button>
          <button
            type="button"
            className="primary"
            aria-busy={busy}
            disabled={busy || !isComplete || !canLeave}
            onClick={isNewLabel ? createAndAdd : choose}
          >
            {busy ? 'Saving…' : isNewLabel ? 'Create and add label' : submit}
          </button>
        </>
      }
    >
      <p>{(bulk ? BULK_EXPLANATIONS : EXPLANATIONS)[mode]}</p>
      {!bulk && moves && (
        <FolderSelect
          label="Move from"
          folders={removable}
          value={from}
          disabled={busy}
          onChange={(id) => {
            setFrom(id)
            // The possible destinations depend on the source, and the old target may be the very
            // folder that has just become the source.
            setTarget('')
          }}
        />
      )}
      {!isNewLabel && targets.length > 0 && (
        <FolderSelect
          first
          label={moves ? 'Destination' : 'Add label'}
          placeholder={moves ? 'Choose a folder' : 'Choose a label'}
          folders={candidates}
          include={canChoose}
          value={target}
          disabled={busy}
          onChange={setTarget}
        />
      )}
      {!isNewLabel && targets.length === 0 && (
        <p>No additional writable {moves ? 'folders' : 'labels'} are available.</p>
      )}
      {!moves && mail.mailboxManagementEnabled && mail.mayAddTopFolder(originKey) && (
        <NewLabel name={newLabel} disabled={busy} onChange={setNewLabel} onEnter={createAndAdd} />
      )}
      {!bulk && !moves && memberFolders.length > 1 && (
        <AppliedLabels
          labels={removable.filter(({ role }) => !role)}
          disabled={busy}
          onRemove={(id) => run(() => apply('remove', id), 'The change could not be saved.')}
        />
      )}
      <StatusLine error={error} />
    </Dialog>
  )
}

/**
 * The count matters in bulk mode only: 1 gives "Label 1 message", while 0 and 2 give the plural.
 */
function titleOf(mode: 'move' | 'label', bulk: boolean, count: number): string {
  if (!bulk) return mode === 'move' ? 'Move message' : 'Labels'
  return `${mode === 'move' ? 'Move' : 'Label'} ${count} ${count === 1 ? 'message' : 'messages'}`
}

/**
 * Whether messages can be put into a folder at all, regardless of the mode and the source.
 */
function isTarget({ role, myRights }: MailFolder): boolean {
  return role !== 'drafts' && myRights.mayReadItems && myRights.mayAddItems
}

/**
 * The folder to move from: the current folder if it contains the message, otherwise one with a role, otherwise any
 * label.
 */
function sourceFolderOf({ folder }: MailController, memberFolders: MailFolder[]): string {
  const from =
    memberFolders.find(({ id }) => id === folder) ?? memberFolders.find(({ role }) => role) ?? memberFolders[0]
  return from?.id ?? ''
}

interface FolderSelectProps {
  /** Whether to focus the list when the dialog opens, so that a folder can be selected by typing its first letters. */
  first?: boolean
  label: string
  /**
   * If set, it is listed first with an empty value, which stands for no choice.
   */
  placeholder?: string
  folders: MailFolder[]
  /**
   * Handed to `folderOptions` together with the folders. The source list omits it, as its folders
   * are filtered beforehand.
   */
  include?(folder: MailFolder): boolean
  value: string
  disabled: boolean
  onChange(id: string): void
}

function FolderSelect({ first, label, placeholder, folders, include, value, disabled, onChange }: FolderSelectProps) {
  return (
    <Field label={label}>
      <select
        data-autofocus={first}
        value={value}
        disabled={disabled}
        onChange={(event) => onChange(event.target.value)}
      >
        {placeholder && <option value="">{placeholder}</option>}
        {folderOptions(folders, include)}
      </select>
    </Field>
  )
}

interface NewLabelProps {
  /** Null when selecting an existing label. */
  name: string | null
  disabled: boolean
  onChange(name: string | null): void
  onEnter(): void
}

function NewLabel({ name, disabled, onChange, onEnter }: NewLabelProps) {
  // An empty name already counts as new, so the field appears before anything has been typed.
  const isNew = name !== null
  const keyDown = (event: KeyboardEvent) => {
    // Enter can also confirm text in an input method, and that must not create a label.
    if (event.key === 'Enter' && !isComposing(event.nativeEvent)) onEnter()
  }
  return (
    <>
      {isNew && (
        <Field label="New label name">
          <input
            // biome-ignore lint/a11y/noAutofocus: the user has asked for this field
            autoFocus
            type="text"
            maxLength={255}
            value={name}
            disabled={disabled}
            onChange={(event) => onChange(event.target.value)}
            onKeyDown={keyDown}
          />
        </Field>
      )}
      {/* A single button with two meanings, so that a double click doesn't return to the existing labels. */}
      <button
        type="button"
        className={isNew ? 'quiet' : undefined}
        disabled={disabled}
        onClick={() => onChange(isNew ? null : '')}
      >
        {isNew ? 'Use an existing label' : 'Create new label'}
      </button>
    </>
  )
}

interface AppliedLabelsProps {
  labels: MailFolder[]
  disabled: boolean
  onRemove(id: string): void
}

/**
 * Displayed only if the message is in more than one candidate folder, so removing one label leaves
 * it in another. The fieldset disables all buttons at once during a save.
 */
function AppliedLabels({ labels, disabled, onRemove }: AppliedLabelsProps) {
  return (
    <fieldset className="applied-labels" disabled={disabled}>
      <legend>Applied labels</legend>
      {labels.map(({ id, name }) => (
        <button key={id} type="button" aria-label={`Remove label ${name}`} onClick={() => onRemove(id)}>
          {name} ×
        </button>
      ))}
    </fieldset>
  )
}
