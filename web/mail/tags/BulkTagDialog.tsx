import { useState } from 'react'
import type { MailMessage } from '../../api/message.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useTask } from '../../ui/use-task.ts'
import { useMail } from '../use-mail.ts'
import { TagColorPicker } from './TagColorPicker.tsx'
import { suggestTagColor } from './tag-colors.ts'
import { createTagDefinition, tagNamed } from './tag-list.ts'
import { tagScope, useAccountTags } from './use-tags.ts'

const MOST_MESSAGES = 500
const NEW = 'new'

/** Puts one tag on the checked messages, or takes it off. */
export function BulkTagDialog() {
  const mail = useMail()
  // What is checked later does not concern a dialog that is open.
  const [groups] = useState(() => Map.groupBy(mail.checkedRows, (row) => tagScope(mail, row)))
  const [scope, setScope] = useState(() => [...groups.keys()][0] ?? '')
  const { catalog, state, tags } = useAccountTags(scope)
  const [choice, setChoice] = useState('')
  const [name, setName] = useState('')
  const [color, setColor] = useState<string>()
  const [applies, setApplies] = useState(true)
  /** The messages that a first attempt left. */
  const [remaining, setRemaining] = useState<string[]>()
  const { busy, error, run: save } = useTask()

  const targets = remaining ?? (groups.get(scope) ?? []).map(({ id }) => id)
  const creates = choice === NEW
  const tooMany = targets.length > MOST_MESSAGES
  const fixed = busy || remaining !== undefined
  const ready = creates ? name.trim() !== '' : choice !== ''

  const chosenKeyword = async () => {
    if (!creates) return choice
    const created = createTagDefinition(name, color ?? suggestTagColor(name).color)
    const known = tagNamed(tags, created.name)
    if (!known) await catalog.saveTags([...tags, created])
    const { keyword } = known ?? created
    setChoice(keyword)
    return keyword
  }
  const submit = () =>
    save(async () => {
      const keyword = await chosenKeyword()
      const { completed, failed } = await mail.bulkTag(keyword, applies, targets, remaining !== undefined)
      if (failed.length === 0) {
        mail.closeBulkTags()
        return
      }
      setRemaining(failed)
      throw new Error(
        `${completed} changes confirmed. ${failed.length} messages remain. Retry checks the server before changing anything again.`,
      )
    }, 'Tag changes could not be confirmed.')

  const verb = creates ? 'Create and apply' : applies ? 'Apply' : 'Remove'
  const submitText = remaining ? 'Retry remaining' : `${verb} tag on ${targets.length} messages`
  return (
    <Dialog
      title="Tag selected mail"
      closeLabel="Close selected tags"
      className="tag-dialog"
      busy={busy}
      onClose={mail.closeBulkTags}
      footer={
        <>
          <button type="button" disabled={busy} onClick={mail.closeBulkTags}>
            {remaining ? 'Close' : 'Cancel'}
          </button>
          <button
            type="submit"
            form="bulk-tag"
            className="primary"
            aria-busy={busy}
            disabled={busy || catalog.locked || !ready || targets.length === 0 || tooMany}
          >
            {busy ? 'Saving...' : submitText}
          </button>
        </>
      }
    >
      <p>{targets.length} messages in this mailbox</p>
      <form
        id="bulk-tag"
        className="tag-form"
        onSubmit={(event) => {
          event.preventDefault()
          submit()
        }}
      >
        {groups.size > 1 && (
          <label className="field">
            <span>Mailbox</span>
            <select
              value={scope}
              disabled={fixed}
              onChange={(event) => {
                setScope(event.target.value)
                setChoice('')
              }}
            >
              {[...groups].map(([key, rows]) => (
                <option key={key} value={key}>
                  {accountName(rows, mail.accountName)} ({rows.length})
                </option>
              ))}
            </select>
          </label>
        )}
        <label className="field">
          <span>Tag</span>
          <select
            aria-label="Tag for selected messages"
            value={choice}
            disabled={fixed}
            onChange={({ target: { value } }) => {
              setChoice(value)
              if (value === NEW) setApplies(true)
            }}
          >
            <option value="">Choose a tag</option>
            {tags.map((tag) => (
              <option key={tag.keyword} value={tag.keyword}>
                {tag.name}
              </option>
            ))}
            <option value={NEW}>Create a new tag...</option>
          </select>
        </label>
        {creates && (
          <>
            <label className="field">
              <span>New tag name</span>
              <input
                type="text"
                maxLength={80}
                placeholder="For example, Follow up"
                value={name}
                disabled={fixed}
                onChange={(event) => setName(event.target.value)}
              />
            </label>
            <TagColorPicker
              name={name}
              color={color ?? suggestTagColor(name).color}
              disabled={fixed}
              onChange={setColor}
            />
          </>
        )}
        <label className="field">
          <span>Change</span>
          <select
            aria-label="Tag change"
            value={applies ? 'apply' : 'remove'}
            disabled={fixed || creates}
            onChange={(event) => setApplies(event.target.value === 'apply')}
          >
            <option value="apply">Apply tag</option>
            <option value="remove">Remove tag</option>
          </select>
        </label>
      </form>
      <p className="note">
        Only these selected messages in this mailbox will change. Messages without permission remain selected. Each
        confirmed change can be undone.
      </p>
      {tooMany && <p role="status">Select up to 500 loaded messages at a time.</p>}
      {state.error && (
        <Alert
          action={
            <button type="button" disabled={state.busy} onClick={catalog.refresh}>
              Reload tag definitions
            </button>
          }
        >
          {state.error}
        </Alert>
      )}
      <StatusLine busy={busy} error={error}>
        {busy && mail.bulkProgress}
      </StatusLine>
    </Dialog>
  )
}

function accountName([first]: MailMessage[], otherwise: string): string {
  return first?.origin?.name ?? otherwise
}
