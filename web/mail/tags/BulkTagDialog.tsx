import { useState } from 'react'
import type { MailMessage } from '../../api/message.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { Field } from '../../ui/Field.tsx'
import { Form } from '../../ui/Form.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useForm } from '../../ui/use-form.ts'
import { useTask } from '../../ui/use-task.ts'
import { useSource } from '../../workspace/use-workspace.ts'
import { useMail } from '../use-mail.ts'
import { createTag } from './create-tag.ts'
import { TagColorPicker } from './TagColorPicker.tsx'
import { suggestTagColor } from './tag-colors.ts'
import { tagScope, useAccountTags } from './use-tags.ts'
import './tag-dialog.css'

const MOST_MESSAGES = 500
const NEW = 'new'

/** Puts one tag on the checked messages, or takes it off. */
export function BulkTagDialog() {
  const mail = useMail()
  const source = useSource()
  // What is checked later does not concern a dialog that is open.
  const [groups] = useState(() => Map.groupBy(mail.checkedRows, (row) => tagScope(source, row)))
  const form = useForm({ scope: [...groups.keys()][0] ?? '', choice: '', name: '', color: '', change: 'apply' })
  const { scope, choice, name, change } = form.values
  const account = useAccountTags(scope)
  const { catalog, state, tags } = account
  /** The messages that a first attempt left. */
  const [remaining, setRemaining] = useState<string[]>()
  const { busy, error, run } = useTask()

  const targets = remaining ?? (groups.get(scope) ?? []).map(({ id }) => id)
  const creates = choice === NEW
  const applies = change === 'apply'
  const color = form.values.color || suggestTagColor(name).color
  const tooMany = targets.length > MOST_MESSAGES
  const fixed = busy || remaining !== undefined
  const ready = creates ? name.trim() !== '' : choice !== ''

  const chosenKeyword = async () => {
    if (!creates) return choice
    const keyword = await createTag(account, name, color)
    form.change({ choice: keyword })
    return keyword
  }
  const submit = () =>
    run(async () => {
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
      <Form id="bulk-tag" onSubmit={submit}>
        {groups.size > 1 && (
          <Field label="Mailbox">
            <select
              value={scope}
              disabled={fixed}
              onChange={(event) => form.change({ scope: event.target.value, choice: '' })}
            >
              {[...groups].map(([key, rows]) => (
                <option key={key} value={key}>
                  {accountName(rows, source.accountName)} ({rows.length})
                </option>
              ))}
            </select>
          </Field>
        )}
        <Field label="Tag">
          <select
            aria-label="Tag for selected messages"
            value={choice}
            disabled={fixed}
            onChange={({ target: { value } }) =>
              form.change({ choice: value, change: value === NEW ? 'apply' : change })
            }
          >
            <option value="">Choose a tag</option>
            {tags.map((tag) => (
              <option key={tag.keyword} value={tag.keyword}>
                {tag.name}
              </option>
            ))}
            <option value={NEW}>Create a new tag...</option>
          </select>
        </Field>
        {creates && (
          <>
            <Field label="New tag name">
              <input
                type="text"
                maxLength={80}
                placeholder="For example, Follow up"
                disabled={fixed}
                {...form.text('name')}
              />
            </Field>
            <TagColorPicker
              name={name}
              color={color}
              disabled={fixed}
              onChange={(chosen) => form.change({ color: chosen })}
            />
          </>
        )}
        <Field label="Change">
          <select aria-label="Tag change" disabled={fixed || creates} {...form.text('change')}>
            <option value="apply">Apply tag</option>
            <option value="remove">Remove tag</option>
          </select>
        </Field>
      </Form>
      <p className="note">
        Only these selected messages in this mailbox will change. Messages without permission remain selected. Each
        confirmed change can be undone.
      </p>
      {tooMany && <p role="status">Select up to 500 loaded messages at a time.</p>}
      {state.error && (
        <Alert retryLabel="Reload tag definitions" disabled={state.busy} onRetry={catalog.refresh}>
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
