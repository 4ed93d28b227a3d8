/*
 * Edits the current search as a form, and applies, saves, reuses or removes searches. The form is
 * filled from the query, criteria and list filter when the dialog opens, and converted back to
 * criteria on submit. That conversion checks dates and folder and throws if they don't fit, which
 * keeps the dialog open. Applying a search ends by closing the dialog. Saved searches skip the
 * form and are applied as they were stored.
 */
import { useRef, useState } from 'react'
import type { SearchCriteria } from '../../../shared/mail/mail.ts'
import { DateInput } from '../../ui/DateInput.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { CheckField, Field } from '../../ui/Field.tsx'
import { Form } from '../../ui/Form.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useForm } from '../../ui/use-form.ts'
import { useTask } from '../../ui/use-task.ts'
import { folderOptions } from '../folder-options.tsx'
import { accountLabel } from '../folders/folder-form.ts'
import { useAccountTags, useListedTagScope } from '../tags/use-tags.ts'
import { useMail } from '../use-mail.ts'
import { searchCriteria, searchForm } from './search-form.ts'
import './mail-search-dialog.css'

/**
 * Shared by the word, sender, recipient and subject fields.
 */
const TEXT_PROPS = { type: 'text', maxLength: 500 }
// With a minimum, a two-digit year isn't accepted as one of the first century.
const DATE_PROPS = { type: 'date', isOptional: true, min: '1970-01-01', max: '9999-12-31' } as const

/** The search options, and the saved searches. */
export function MailSearchDialog({ onClose }: { onClose(): void }) {
  const mail = useMail()
  // These folders fill the list of choices. The check on submit uses the full mailbox list
  // instead, so a mailbox that isn't offered here can still be valid.
  const { organizationMailboxes: folders } = mail
  const { tags } = useAccountTags(useListedTagScope())
  // The stored end is the start of the day after the last one, so the form shows one day less. An
  // end at the start of May 11 appears as May 10, and turns into May 11 again on submit.
  const form = useForm(() => searchForm(mail.query, mail.searchCriteria, mail.filter))
  // Either value may be absent from the choices, such as a tag that no longer exists. The fields
  // then get an extra option, so that the current value stays visible instead of seeming unset.
  const { mailboxId, keyword } = form.values
  const [name, setName] = useState('')
  // The error line at the bottom serves both a failed search and a failed removal of a saved one.
  const { error, run } = useTask()
  // Gives the form for saving access to the search form, which is a separate element.
  const fields = useRef<HTMLFormElement>(null)
  // "All inboxes" isn't in the list. It can only be searched from its context menu.
  const unlisted = mail.mailboxes.find(({ id }) => id === mailboxId)

  // Ends each way of starting a search here. Clearing passes empty text and no criteria. A saved
  // search passes its stored values, without the folder and date checks that the form goes
  // through.
  const apply = (text: string, criteria: SearchCriteria) => {
    mail.applySearch(text, criteria)
    onClose()
  }
  // Without a name, the search is applied but not saved. The form calls this through a function
  // without arguments, so that a submit event can't be taken for a name.
  const search = (saveAs?: string) =>
    run(async () => {
      const { words } = form.values
      // Must come before saving and applying, because it throws for invalid input and then neither
      // happens. With May 10 in both date fields, the range runs from the start of May 10 to the
      // start of May 11 and is accepted. With May 11 to May 10, both ends are the start of May 11,
      // so it is refused.
      const criteria = searchCriteria(form.values, mail.mailboxes)
      // The words are stored apart from the criteria, in the same two parts that applying a saved
      // search needs. Saving also runs the search and closes the dialog.
      if (saveAs !== undefined) mail.saveSearch(saveAs, words, criteria)
      apply(words, criteria)
    }, 'Search options could not be applied.')
  // Submitting the name form makes the browser check that form alone, so the search fields are
  // checked here by hand. If one is invalid, the browser points it out and nothing is saved.
  const save = () => {
    // Otherwise, an incomplete date would silently be ignored.
    if (fields.current?.reportValidity()) search(name)
  }

  return (
    <Dialog
      title="Search options"
      closeLabel="Close search options"
      className="search-dialog"
      onClose={onClose}
      footer={
        <>
          <button type="button" className="quiet" onClick={() => apply('', {})}>
            Clear search
          </button>
          <button type="button" onClick={onClose}>
            Cancel
          </button>
          <button type="submit" form="mail-search" className="primary">
            Search mail
          </button>
        </>
      }
    >
      <Form ref={fields} id="mail-search" onSubmit={() => search()}>
        <Field label="Contains words">
          <input {...TEXT_PROPS} aria-label="Search words" data-autofocus {...form.text('words')} />
        </Field>
        <div className="field-pair">
          <Field label="From">
            <input {...TEXT_PROPS} aria-label="Search from" {...form.text('from')} />
          </Field>
          <Field label="To">
            <input {...TEXT_PROPS} aria-label="Search to" {...form.text('to')} />
          </Field>
        </div>
        <Field label="Subject">
          <input {...TEXT_PROPS} aria-label="Search subject" {...form.text('subject')} />
        </Field>
        <div className="field-pair">
          <Field label="From date">
            <DateInput {...DATE_PROPS} aria-label="Search start date" {...form.text('firstDay')} />
          </Field>
          <Field label="Through date">
            <DateInput {...DATE_PROPS} aria-label="Search end date" {...form.text('lastDay')} />
          </Field>
        </div>
        <div className="field-pair">
          <Field label="Folder or label">
            <select aria-label="Search folder" {...form.text('mailboxId')}>
              <option value="">All folders</option>
              {mailboxId && !folders.some(({ id }) => id === mailboxId) && (
                <option value={mailboxId}>{unlisted?.name ?? 'Unavailable folder'}</option>
              )}
              {mail.folderAccounts.length > 0
                ? mail.folderAccounts.map((account) => (
                    <optgroup key={account.key} label={accountLabel(account)}>
                      {folderOptions(folders, ({ originKey }) => originKey === account.key)}
                    </optgroup>
                  ))
                : folderOptions(folders)}
            </select>
          </Field>
          <Field label="Tag">
            <select aria-label="Search tag" {...form.text('keyword')}>
              <option value="">Any tag</option>
              {keyword && !tags.some((tag) => tag.keyword === keyword) && <option value={keyword}>{keyword}</option>}
              {tags.map((tag) => (
                <option key={tag.keyword} value={tag.keyword}>
                  {tag.name}
                </option>
              ))}
            </select>
          </Field>
        </div>
        <p className="note">Dates use this device’s time zone and include the selected end date.</p>
        <div className="search-flags">
          <CheckField label="Unread" {...form.checkbox('unread')} />
          <CheckField label="Starred" {...form.checkbox('starred')} />
          <CheckField label="Has attachments" {...form.checkbox('attachments')} />
        </div>
      </Form>
      <details className="saved-searches">
        <summary>Save or manage searches</summary>
        <Form className="save-search" onSubmit={save}>
          <Field label="Search name">
            <input
              type="text"
              aria-label="Saved search name"
              maxLength={80}
              placeholder="For example, unread receipts"
              value={name}
              onChange={(event) => setName(event.target.value)}
            />
          </Field>
          <button type="submit" className="button" disabled={!name.trim()}>
            Save search
          </button>
        </Form>
        <p className="note">Saved searches stay with this account on this device.</p>
        {mail.savedSearches.map((saved) => (
          <div key={saved.id} className="saved-search">
            <button
              type="button"
              className="quiet"
              aria-label={`Use saved search ${saved.name}`}
              onClick={() => apply(saved.query, saved.criteria)}
            >
              {saved.name}
            </button>
            <IconButton
              name="x"
              label={`Remove saved search ${saved.name}`}
              onClick={() => run(async () => mail.removeSearch(saved.id), 'Could not remove search.')}
            />
          </div>
        ))}
      </details>
      <StatusLine error={error} />
    </Dialog>
  )
}
