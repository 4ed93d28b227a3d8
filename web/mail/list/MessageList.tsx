/*
 * Assembles the message list: header, scrollable rows, footer and the dialogs for checked
 * messages. MessageList reads the mail state once and hands it to ListBody, which decides between
 * loading, error, empty and filled views. The scroller ref is shared by the hooks that restore the
 * position and reveal the selected row, and by the button that loads more. While the state is
 * outdated, the old rows remain visible but inert.
 */
import { useEffect, useRef, useState } from 'react'
import { hasSearchCriteria } from '../../api/is-search.ts'
import { Alert } from '../../ui/Alert.tsx'
import { CLASS } from '../../ui/class-names.ts'
import { EmptyState } from '../../ui/EmptyState.tsx'
import { LoadMore } from '../../ui/LoadMore.tsx'
import { moveRowFocus } from '../../ui/move-row-focus.ts'
import { useOpenSettings } from '../../ui/open-settings.ts'
import { useScrollMemory } from '../../ui/use-scroll-memory.ts'
import { accountSources, currentScope } from '../../workspace/account.ts'
import { useSource } from '../../workspace/use-workspace.ts'
import type { Organize } from '../actions.ts'
import { BulkTagDialog, MailExportDialog } from '../dialogs.ts'
import type { MailController } from '../store/mail-controller.ts'
import { useMail } from '../use-mail.ts'
import { useOrganizeChecked } from '../use-organize-checked.tsx'
import { ListFooter } from './ListFooter.tsx'
import { ListHeader } from './ListHeader.tsx'
import { MessageRows } from './MessageRows.tsx'
import { SampleDraftRow, useSampleDraft } from './SampleDraftRow.tsx'
import './message-list.css'

export function MessageList() {
  const mail = useMail()
  const scroller = useRef<HTMLDivElement>(null)
  const selectAll = useRef<HTMLInputElement>(null)
  const [organizing, organize] = useOrganizeChecked()
  // The selection for which the export dialog was opened, or an empty string if it is closed.
  // Because the selection is stored instead of a boolean, the dialog disappears without an effect
  // as soon as the two differ.
  const [exporting, setExporting] = useState('')
  // The export dialog closes when the selection changes.
  const scope = currentScope(useSource())
  // Text, so that equal selections compare as equal even if the arrays are new. Account and folder
  // are part of it, so switching either one also counts as a change.
  const selection = JSON.stringify([scope, mail.folder, mail.checked])
  useListScroll(scroller, mail)
  useSelectedInView(scroller, mail.selected)
  return (
    <section className={CLASS.inboxPane} aria-label="Message list">
      <ListHeader selectAll={selectAll} />
      <div
        ref={scroller}
        className={`${CLASS.mailList} scroller`}
        aria-busy={mail.loading}
        inert={mail.outdated}
        onScroll={mail.readAhead}
      >
        <ListBody mail={mail} scroller={scroller} onOrganize={organize} />
      </div>
      <ListFooter
        onOrganize={organize}
        onExport={() => setExporting(selection)}
        onCleared={() => selectAll.current?.focus()}
      />
      {exporting === selection && mail.exportGroups.length > 0 && (
        <MailExportDialog groups={mail.exportGroups} onClose={() => setExporting('')} />
      )}
      {mail.bulkTagsOpen && <BulkTagDialog />}
      {organizing}
    </section>
  )
}

interface ListBodyProps {
  mail: MailController
  scroller: { current: HTMLElement | null }
  onOrganize: Organize
}

function ListBody({ mail, scroller, onOrganize }: ListBodyProps) {
  const { rows, loading, error, searching, query, selected, checked, selectionEnabled } = mail
  const draft = useSampleDraft()
  // While a new list is loading, the old rows stay visible with the old search words and folder name.
  const current = { words: searching ? query : undefined, folder: mail.folderName }
  const [{ words, folder }, setDisplayed] = useState(current)
  // Setting state while rendering makes React repeat this component before its children render, so
  // new rows never appear with old words. The fields are compared because "current" is a new
  // object each time; comparing the objects would repeat forever. After a switch from Inbox to
  // Archive, "Inbox" stays until the state is no longer outdated.
  if (!mail.outdated && (words !== current.words || folder !== current.folder)) setDisplayed(current)

  // Only an empty list is replaced by this. If there are rows, they stay while loading. It comes
  // before the error, so a retry shows progress instead of the previous failure.
  if (loading && rows.length === 0) {
    return <EmptyState icon="mail" role="status" title={mail.live ? 'Loading mail…' : 'Loading your sample mailbox…'} />
  }
  if (error && rows.length === 0) {
    return (
      <EmptyState icon="mail-x" role="alert" title={error}>
        <button type="button" data-scroll-preserve onClick={mail.retry}>
          Try again
        </button>
      </EmptyState>
    )
  }
  // With rows present, an error appears below them and takes the place of the button that loads
  // more. Its own button continues loading if there are more messages, or else loads the list
  // again. An empty list may still have more to load, so the empty state also requires that
  // "hasMore" is false.
  return (
    <>
      {mail.sourceErrors.length > 0 && <SourceErrors mail={mail} />}
      <AppliedOptions mail={mail} />
      <div role="list" aria-label="Messages" onKeyDown={(event) => moveRowFocus(event, `.${CLASS.messageRow}`)}>
        {draft && <SampleDraftRow {...draft} />}
        <MessageRows
          rows={rows}
          selected={selected}
          checked={checked}
          selectable={selectionEnabled}
          words={words}
          folder={folder}
          showTags={mail.showMessageListTags}
          onOrganize={onOrganize}
        />
      </div>
      {rows.length === 0 && !draft && !mail.hasMore && (
        <EmptyState
          icon={searching ? 'search' : 'inbox'}
          title={searching ? 'No messages match your search.' : 'No messages in this view.'}
        >
          {searching ? (
            mail.live && query && <p className="note">Many mail servers only find whole words.</p>
          ) : (
            <ImportOffer mail={mail} />
          )}
        </EmptyState>
      )}
      {error && (
        <Alert
          className="list-alert"
          action={
            <button type="button" data-scroll-preserve onClick={mail.hasMore ? mail.loadMore : mail.retry}>
              Try again
            </button>
          }
        >
          {error}
        </Alert>
      )}
      {mail.hasMore && !error && (
        <LoadMore busy={mail.loadingMore} count={rows.length} scroller={scroller} onLoad={mail.loadMore}>
          Load more messages
        </LoadMore>
      )}
    </>
  )
}

/** Says that search options apply, because they remain when other words are typed or the words are cleared. */
function AppliedOptions({ mail: { query, searchCriteria, applySearch } }: { mail: MailController }) {
  // A keyword alone doesn't bring up the note, but it counts as soon as words are typed. A query
  // of spaces is treated as no words.
  const { keyword: _, ...options } = searchCriteria
  // Without words, the messages with a tag are listed, which the sidebar shows.
  if (!hasSearchCriteria(query.trim() ? searchCriteria : options)) return null
  // The button applies the same query with empty criteria, so the typed words survive.
  return (
    <p className="note list-note">
      Limited by the search options.{' '}
      <button type="button" className="link" onClick={() => applySearch(query, {})}>
        Remove them
      </button>
    </p>
  )
}

/** Offers new users to import their mail. */
function ImportOffer({ mail: { mailboxes, folder, filter } }: { mail: MailController }) {
  const openSettings = useOpenSettings()
  const takesMail = accountSources(useSource()).some(({ mailImport }) => mailImport)
  // An empty list means an empty inbox only without a filter: under "Unread", it may just be that
  // everything has been read.
  const isInbox = mailboxes.find(({ id }) => id === folder)?.role === 'inbox' && filter === 'all'
  // The hooks above must run on every render, so this exit can't move before them.
  if (!isInbox || !takesMail || !openSettings) return null
  return (
    <button type="button" className="link" onClick={() => openSettings('transfer')}>
      Import your mail from another provider or program
    </button>
  )
}

/** The errors of accounts in the combined inbox that could not load. */
function SourceErrors({ mail }: { mail: MailController }) {
  return (
    <div role="status" className="alert list-alert">
      <strong>Some mailboxes need attention</strong>
      {mail.sourceErrors.map(({ name, message }) => (
        <p key={name}>
          <strong>{name}</strong> {message}
        </p>
      ))}
      <button type="button" onClick={mail.retry}>
        Refresh inboxes
      </button>
    </div>
  )
}

/** Scrolls the row of the selected message into view, except for the first selection. */
function useSelectedInView(scroller: { current: HTMLElement | null }, selected: string | null): void {
  const lastSelected = useRef<string>(null)
  useEffect(() => {
    // Going from none to A doesn't scroll, from A to B does. Closing B stores null, so the next
    // message that is opened counts as a first selection again.
    const hasChanged = lastSelected.current !== null && selected !== null && lastSelected.current !== selected
    lastSelected.current = selected
    // The row can be looked up right away, because MessageRows renders the block of the selected
    // message even if it is far from the visible part.
    const row = hasChanged && scroller.current?.querySelector(`.${CLASS.messageRow}.${CLASS.selected}`)
    // "nearest" leaves the list where it is if the row is already fully visible.
    if (row) row.scrollIntoView({ block: 'nearest' })
  }, [scroller, selected])
}

function useListScroll(scroller: { current: HTMLElement | null }, mail: MailController): void {
  const { folder, query, searchCriteria, filter, reverse, isShown, loading, error, rows, outdated } = mail
  // Identifies a list by everything that changes which rows it has or their order, so that a
  // scroll position isn't applied to a different list.
  const key = JSON.stringify([folder, query, searchCriteria, filter, reverse])
  useScrollMemory(scroller, currentScope(useSource()), 'mail-list-scroll', key, {
    // Cached rows are shown while they are being updated.
    ready: isShown && !outdated && (rows.length > 0 || (!loading && !error)),
    count: rows.length,
    hasMore: mail.hasMore,
    loadingMore: mail.loadingMore,
    loadMore: mail.loadMore,
  })
}
