import { useRef, useState } from 'react'
import type { SearchCriteria } from '../../../shared/mail.ts'
import { messageOf } from '../../lib/message-of.ts'
import { Dialog } from '../../ui/Dialog.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { folderOptions } from '../folder-options.tsx'
import { accountLabel } from '../folders/folder-form.ts'
import { tagScope, useAccountTags } from '../tags/use-tags.ts'
import { useMail } from '../use-mail.ts'
import { type SearchForm, searchCriteria, searchForm } from './search-form.ts'

const LONGEST_TEXT = 500

/** All the ways to narrow a search, and the searches worth keeping. */
export function MailSearchDialog({ onClose }: { onClose(): void }) {
  const mail = useMail()
  const { organizationMailboxes: folders } = mail
  const { tags } = useAccountTags(tagScope(mail))
  const [form, setForm] = useState(() => searchForm(mail.query, mail.searchCriteria, mail.filter))
  const [name, setName] = useState('')
  const [error, setError] = useState('')
  const fields = useRef<HTMLFormElement>(null)
  // All inboxes are searched from their menu.
  const unlisted = mail.mailboxes.find(({ id }) => id === form.mailboxId)

  const attempt = (run: () => void, otherwise: string) => {
    setError('')
    try {
      run()
    } catch (failure) {
      setError(messageOf(failure, otherwise))
    }
  }
  const apply = (words: string, criteria: SearchCriteria) => {
    mail.applySearch(words, criteria)
    onClose()
  }
  const search = (saveAs?: string) =>
    attempt(() => {
      const criteria = searchCriteria(form, mail.mailboxes)
      if (saveAs !== undefined) mail.saveSearch(saveAs, form.words, criteria)
      apply(form.words, criteria)
    }, 'Search options could not be applied.')

  const change = (changes: Partial<SearchForm>) => setForm((last) => ({ ...last, ...changes }))
  const words = (label: string, title: string, field: 'words' | 'from' | 'to' | 'subject') => (
    <label className="field">
      <span>{label}</span>
      <input
        type="text"
        aria-label={title}
        data-autofocus={field === 'words' || undefined}
        maxLength={LONGEST_TEXT}
        value={form[field]}
        onChange={(event) => change({ [field]: event.target.value })}
      />
    </label>
  )
  const day = (label: string, title: string, field: 'firstDay' | 'lastDay') => (
    <label className="field">
      <span>{label}</span>
      <input
        type="date"
        aria-label={title}
        // A year of two digits would be one of the first century.
        min="1970-01-01"
        max="9999-12-31"
        value={form[field]}
        onChange={(event) => change({ [field]: event.target.value })}
      />
    </label>
  )
  const flag = (label: string, field: 'unread' | 'starred' | 'attachments') => (
    <label className="check-field">
      <input type="checkbox" checked={form[field]} onChange={(event) => change({ [field]: event.target.checked })} />
      {label}
    </label>
  )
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
      <form
        ref={fields}
        id="mail-search"
        onSubmit={(event) => {
          event.preventDefault()
          search()
        }}
      >
        {words('Contains words', 'Search words', 'words')}
        <div className="field-pair">
          {words('From', 'Search from', 'from')}
          {words('To', 'Search to', 'to')}
        </div>
        {words('Subject', 'Search subject', 'subject')}
        <div className="field-pair">
          {day('From date', 'Search start date', 'firstDay')}
          {day('Through date', 'Search end date', 'lastDay')}
        </div>
        <div className="field-pair">
          <label className="field">
            <span>Folder or label</span>
            <select
              aria-label="Search folder"
              value={form.mailboxId}
              onChange={(event) => change({ mailboxId: event.target.value })}
            >
              <option value="">All folders</option>
              {form.mailboxId && !folders.some(({ id }) => id === form.mailboxId) && (
                <option value={form.mailboxId}>{unlisted?.name ?? 'Unavailable folder'}</option>
              )}
              {mail.folderAccounts.length > 0
                ? mail.folderAccounts.map((account) => (
                    <optgroup key={account.key} label={accountLabel(account)}>
                      {folderOptions(folders, ({ originKey }) => originKey === account.key)}
                    </optgroup>
                  ))
                : folderOptions(folders)}
            </select>
          </label>
          <label className="field">
            <span>Tag</span>
            <select
              aria-label="Search tag"
              value={form.keyword}
              onChange={(event) => change({ keyword: event.target.value })}
            >
              <option value="">Any tag</option>
              {form.keyword && !tags.some(({ keyword }) => keyword === form.keyword) && (
                <option value={form.keyword}>{form.keyword}</option>
              )}
              {tags.map((tag) => (
                <option key={tag.keyword} value={tag.keyword}>
                  {tag.name}
                </option>
              ))}
            </select>
          </label>
        </div>
        <p className="note">Dates use this device’s time zone and include the selected end date.</p>
        <div className="search-flags">
          {flag('Unread', 'unread')}
          {flag('Starred', 'starred')}
          {flag('Has attachments', 'attachments')}
        </div>
      </form>
      <details className="saved-searches">
        <summary>Save or manage searches</summary>
        <form
          className="save-search"
          onSubmit={(event) => {
            event.preventDefault()
            // A date that is half typed in would be left out unseen.
            if (fields.current?.reportValidity()) search(name)
          }}
        >
          <label className="field">
            <span>Search name</span>
            <input
              type="text"
              aria-label="Saved search name"
              maxLength={80}
              placeholder="For example, unread receipts"
              value={name}
              onChange={(event) => setName(event.target.value)}
            />
          </label>
          <button type="submit" className="button" disabled={!name.trim()}>
            Save search
          </button>
        </form>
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
              onClick={() => attempt(() => mail.removeSearch(saved.id), 'Could not remove search.')}
            />
          </div>
        ))}
      </details>
      <StatusLine error={error} />
    </Dialog>
  )
}
