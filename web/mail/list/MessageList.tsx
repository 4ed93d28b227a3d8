import { useEffect, useRef, useState } from 'react'
import { Alert } from '../../ui/Alert.tsx'
import { CLASS } from '../../ui/class-names.ts'
import { EmptyState } from '../../ui/EmptyState.tsx'
import { LoadMore } from '../../ui/LoadMore.tsx'
import { useOpenSettings } from '../../ui/open-settings.ts'
import { useScrollMemory } from '../../ui/use-scroll-memory.ts'
import { walkRows } from '../../ui/walk-rows.ts'
import { accountSources, shownScope } from '../../workspace/account.ts'
import { useSource } from '../../workspace/use-workspace.ts'
import type { Organize } from '../actions.ts'
import { BulkTagDialog, MailExportDialog } from '../dialogs.ts'
import type { MailController } from '../store/record.ts'
import { useMail } from '../use-mail.ts'
import { useOrganizeTicked } from '../use-organize-ticked.tsx'
import { ListFooter } from './ListFooter.tsx'
import { ListHeader } from './ListHeader.tsx'
import { MessageRows } from './MessageRows.tsx'
import { SampleDraftRow, useSampleDraft } from './SampleDraftRow.tsx'
import './message-list.css'

export function MessageList() {
  const mail = useMail()
  const scroller = useRef<HTMLDivElement>(null)
  const selectAll = useRef<HTMLInputElement>(null)
  const [organizing, organize] = useOrganizeTicked()
  const [exporting, setExporting] = useState('')
  // What was opened for some messages is not meant for others.
  const scope = shownScope(useSource())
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
  // The rows before stay as they were until those that are asked for have come.
  const asked = { words: searching ? query : undefined, folder: mail.folderName }
  const [{ words, folder }, setShown] = useState(asked)
  if (!mail.outdated && (words !== asked.words || folder !== asked.folder)) setShown(asked)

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
  return (
    <>
      {mail.sourceErrors.length > 0 && <SourceErrors mail={mail} />}
      <div role="list" aria-label="Messages" onKeyDown={(event) => walkRows(event, `.${CLASS.messageRow}`)}>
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
            mail.live && query && <p className="note">Many mail servers find only whole words.</p>
          ) : (
            <BringMail mail={mail} />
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

/** Who moves in has mail elsewhere. */
function BringMail({ mail: { mailboxes, folder, filter } }: { mail: MailController }) {
  const openSettings = useOpenSettings()
  const takesMail = accountSources(useSource()).some(({ mailImport }) => mailImport)
  const isInbox = mailboxes.find(({ id }) => id === folder)?.role === 'inbox' && filter === 'all'
  if (!isInbox || !takesMail || !openSettings) return null
  return (
    <button type="button" className="link" onClick={() => openSettings('transfer')}>
      Bring your mail from another provider or program
    </button>
  )
}

/** Some accounts of the combined inbox fail; the mail of the others is shown. */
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

/** Whoever walks on to the next message sees its row. The first selection leaves the list where it stands. */
function useSelectedInView(scroller: { current: HTMLElement | null }, selected: string | null): void {
  const last = useRef<string>(null)
  useEffect(() => {
    const walked = last.current !== null && selected !== null && last.current !== selected
    last.current = selected
    const row = walked && scroller.current?.querySelector(`.${CLASS.messageRow}.${CLASS.selected}`)
    if (row) row.scrollIntoView({ block: 'nearest' })
  }, [scroller, selected])
}

function useListScroll(scroller: { current: HTMLElement | null }, mail: MailController): void {
  const { folder, query, searchCriteria, filter, reverse, isShown, loading, error, rows, outdated } = mail
  const key = JSON.stringify([folder, query, searchCriteria, filter, reverse])
  useScrollMemory(scroller, shownScope(useSource()), 'mail-list-scroll', key, {
    // Rows that were seen before are shown while they are brought up to date.
    ready: isShown && !outdated && (rows.length > 0 || (!loading && !error)),
    count: rows.length,
    hasMore: mail.hasMore,
    loadingMore: mail.loadingMore,
    loadMore: mail.loadMore,
  })
}
