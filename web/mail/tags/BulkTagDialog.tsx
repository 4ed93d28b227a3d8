/*
 * Applies one tag to the checked messages or removes it, one account at a time. The rows are
 * grouped by tag scope once, on opening, and the chosen scope decides both which tags are offered
 * and which messages are targeted. Submitting first settles the keyword, creating the tag if
 * needed, and then passes it to the bulk change. If some messages fail, their ids replace the
 * targets, the fields are locked, and the same button retries only those.
 */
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

/**
 * The limit is inclusive: 500 targets can be submitted, 501 disable the button and show the hint
 * below the form, which repeats this number as text.
 */
const MAX_MESSAGES = 500
/**
 * Shares the select's value space with the tag keywords and the empty "Choose a tag" value, so it
 * must differ from both.
 */
const NEW_TAG = 'new'

/** Adds a tag to the checked messages or removes it from them. */
export function BulkTagDialog() {
  const mail = useMail()
  const source = useSource()
  // Keeps the messages that were checked when the dialog opened.
  const [groups] = useState(() => Map.groupBy(mail.checkedRows, (row) => tagScope(source, row)))
  // With no checked rows there is no first group, so the scope is empty, the targets are empty and
  // the submit button stays disabled.
  const form = useForm({ scope: [...groups.keys()][0] ?? '', choice: '', name: '', color: '', change: 'apply' })
  const { scope, choice, name, change } = form.values
  // The tags depend on the scope, which is why changing the mailbox also resets the choice: a
  // keyword from one account must not be sent for another.
  const account = useAccountTags(scope)
  const { catalog, state, tags } = account
  /** The ids of the messages that the last attempt could not change. */
  const [remaining, setRemaining] = useState<string[]>()
  const { busy, error, run } = useTask()

  // After a partial failure, the remaining ids take precedence over the group. They belong to the
  // chosen scope because the mailbox select is disabled from then on.
  const targets = remaining ?? (groups.get(scope) ?? []).map(({ id }) => id)
  const createsTag = choice === NEW_TAG
  const isApplying = change === 'apply'
  // An empty color means that none was picked, so the suggestion keeps following the name while it
  // is typed. A picked color stays, whatever the name becomes.
  const color = form.values.color || suggestTagColor(name).color
  const tooMany = targets.length > MAX_MESSAGES
  // A retry has to repeat the same change on the same account, so the fields stay disabled as soon
  // as there are remaining messages, even when nothing is running.
  const fieldsDisabled = busy || remaining !== undefined
  const ready = createsTag ? name.trim() !== '' : choice !== ''

  const getKeyword = async () => {
    if (!createsTag) return choice
    const keyword = await createTag(account, name, color)
    // From here on the new tag counts as an existing choice. If the bulk change then fails, the
    // next submit returns this keyword at once instead of creating the tag a second time.
    form.change({ choice: keyword })
    return keyword
  }
  const submit = () =>
    run(async () => {
      const keyword = await getKeyword()
      // The last argument tells the store that this is a retry. It is true only once an earlier
      // attempt has reported failed messages, not after one that threw before returning a result.
      const { completed, failed } = await mail.bulkTag(keyword, isApplying, targets, remaining !== undefined)
      if (failed.length === 0) {
        mail.closeBulkTags()
        return
      }
      // Set before throwing, so that the error appears together with the retry button. With 10
      // targets of which 3 fail, the next attempt has 3 targets.
      setRemaining(failed)
      throw new Error(
        `${completed} changes confirmed. ${failed.length} messages remain. Retry checks the server before changing anything again.`,
      )
    }, 'Tag changes could not be confirmed.')

  // Creating implies applying: choosing the new tag option sets the change to "apply" and disables
  // that select.
  const verb = createsTag ? 'Create and apply' : isApplying ? 'Apply' : 'Remove'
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
              disabled={fieldsDisabled}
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
            disabled={fieldsDisabled}
            onChange={({ target: { value } }) =>
              form.change({ choice: value, change: value === NEW_TAG ? 'apply' : change })
            }
          >
            <option value="">Choose a tag</option>
            {tags.map((tag) => (
              <option key={tag.keyword} value={tag.keyword}>
                {tag.name}
              </option>
            ))}
            <option value={NEW_TAG}>Create a new tag...</option>
          </select>
        </Field>
        {createsTag && (
          <>
            <Field label="New tag name">
              <input
                type="text"
                maxLength={80}
                placeholder="For example, Follow up"
                disabled={fieldsDisabled}
                {...form.text('name')}
              />
            </Field>
            <TagColorPicker
              name={name}
              color={color}
              disabled={fieldsDisabled}
              onChange={(newColor) => form.change({ color: newColor })}
            />
          </>
        )}
        <Field label="Change">
          <select aria-label="Tag change" disabled={fieldsDisabled || createsTag} {...form.text('change')}>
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

/**
 * Each group has at least one row, and its rows share a scope, so the first one can name the
 * account. Rows without an origin get the source's own account name.
 */
function accountName([first]: MailMessage[], fallback: string): string {
  return first?.origin?.name ?? fallback
}
