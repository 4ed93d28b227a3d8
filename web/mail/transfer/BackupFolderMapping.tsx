/*
 * Shows each saved folder of the chosen backups with the destination it will be restored to, and
 * prepares those destinations. Loading the account's folders yields a proposed choice for each
 * saved folder, which the user can edit. Preparing hands the choices of all backups over together
 * and then passes the destinations to the parent through `onReady`. Reloading, editing a choice or
 * reopening the mapping withdraws them again by passing undefined, so the parent can't continue
 * with outdated ones.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import { toSearchForm } from '../../../shared/lib/search-form.ts'
import type { BackupMailbox, MailBackup } from '../../../shared/mail/mail-backup.ts'
import type { LiveSource, MailFolder } from '../../api/source.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Field } from '../../ui/Field.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useTask } from '../../ui/use-task.ts'
import { flattenMailboxTree } from '../mailboxes.ts'
import {
  type Destinations,
  type FolderChoice,
  type FolderChoices,
  isReadable,
  prepareDestinations,
  proposeFolderMapping,
  type SelectedBackup,
  savedFolderOrder,
} from './saved-folders.ts'

/**
 * Also the number of saved folders above which the search field appears.
 */
const PAGE_SIZE = 50
/**
 * Limits each menu, because every row on a page has its own: 50 rows with 200 options are already
 * 10,000 elements. The note below the search field repeats this number as text.
 */
const MAX_DESTINATIONS = 200
/**
 * Deeper folders are indented like those at level 20, so that their names stay within view.
 */
const MAX_INDENTED_DEPTH = 20

interface BackupFolderMappingProps {
  /**
   * Must stay the same array between renders. A new one reloads the folders and replaces the
   * user's choices with proposals.
   */
  backups: readonly SelectedBackup[]
  owner: LiveSource
  /** Whether the destinations can't be changed, because messages have been reviewed with them. */
  locked: boolean
  /**
   * Undefined means that destinations passed earlier no longer apply.
   */
  onReady(destinations: Destinations | undefined): void
  onWorking(working: boolean): void
  /**
   * Called when preparing ends, even if it failed, because some folders may have been created by
   * then.
   */
  onChanged(): void
}

/** Lets the user map the folders in backups to folders of the account, and creates missing ones. */
export function BackupFolderMapping(props: BackupFolderMappingProps) {
  const { backups, owner, locked } = props
  const [folders, setFolders] = useState<MailFolder[]>([])
  // Keyed by the backup object, not its name, because two archives can have the same name.
  const [choices, setChoices] = useState<ReadonlyMap<MailBackup, FolderChoices>>(new Map())
  // True from the end of preparation until the mapping is reopened or reloaded. The choices can't
  // be edited in that time.
  const [ready, setReady] = useState(false)
  const [status, setStatus] = useState('')
  const [selectedIndex, setSelectedIndex] = useState(0)
  const { busy, error, run, cancel } = useTask()
  // Falls back to the first backup if a shorter list no longer has the selected index.
  const backup = backups[selectedIndex] ?? backups[0]

  // Also used by the refresh button. It withdraws the destinations and cancels a running task
  // before it starts, and its proposals replace choices made by hand.
  const load = () => {
    setReady(false)
    setStatus('Loading destination folders...')
    props.onReady(undefined)
    cancel()
    void run(async (signal) => {
      // Clears the loading message after success and failure. An aborted load leaves it alone,
      // because the text may belong to the load that replaced it.
      const loadedFolders = await owner.mailboxes(signal).finally(() => signal.aborted || setStatus(''))
      // A request can still finish after it was aborted. Its folders may be those of the previous
      // account.
      if (signal.aborted) return
      setFolders(loadedFolders)
      setChoices(new Map(backups.map(({ index }) => [index, proposeFolderMapping(index, loadedFolders)])))
    }, 'Destination folders could not load.')
  }
  // Lets the effect call the latest `load` without depending on it. As a dependency, it would
  // restart loading on every render.
  const startLoading = useEffectEvent(load)
  // biome-ignore lint/correctness/useExhaustiveDependencies: starts over when the backups or the account change
  useEffect(() => {
    startLoading()
    return cancel
  }, [backups, owner, cancel])
  const onWorking = useEffectEvent(props.onWorking)
  useEffect(() => {
    onWorking(busy)
    // Also runs when the component is removed, so the parent doesn't keep waiting for work that
    // has ended.
    return () => onWorking(false)
  }, [busy])

  // Copies both maps, so that React sees a new value and earlier state is not modified. The
  // updater form lets several calls before the next render build on each other. A backup without
  // choices starts with an empty map.
  const choose = (index: MailBackup, savedId: string, choice: FolderChoice) =>
    setChoices((current) => new Map(current).set(index, new Map(current.get(index)).set(savedId, choice)))
  const prepare = () =>
    run(async (signal) => {
      // Turns the choice into an existing folder, so that a retry uses the folder's id instead of
      // asking for a new folder. It also lowers the number on the button.
      const onCreate = (index: MailBackup, savedId: string, id: string) =>
        choose(index, savedId, { kind: 'existing', id })
      try {
        // `choices` are those of the render that started this run. Changes made through `onCreate`
        // show up in the state, but not in the map passed here.
        const prepared = await prepareDestinations({ source: owner, backups, choices, signal, onCreate, setStatus })
        setFolders(prepared.folders)
        setReady(true)
        const isEmpty = backups.every(({ index }) => index.messages.length === 0)
        const next = isEmpty ? 'This backup contains no messages.' : 'Review the message files next.'
        setStatus(`${total.toLocaleString()} folder destinations ready. ${next}`)
        props.onReady(prepared.destinations)
      } catch (error) {
        // Whatever aborted the run now controls the status, so nothing is reported. The `finally`
        // block still runs and checks the signal too.
        if (signal.aborted) return
        setStatus('Already created folders are kept. Retrying checks existing names before creating anything.')
        // Folders created before the failure need to be in the menus, because their choices now
        // refer to them. If this request fails as well, the earlier list stays.
        setFolders(await owner.mailboxes(signal).catch(() => folders))
        // Thrown again so that `run` learns of the failure, which was only caught to update the
        // status and the folders.
        throw error
      } finally {
        if (!signal.aborted) props.onChanged()
      }
    }, 'Folder preparation could not finish.')

  const total = backups.reduce((sum, { index }) => sum + index.mailboxes.length, 0)
  // Counts all backups, not only the one shown: with 2 new folders in one and 1 in another, the
  // button offers to create 3.
  const missingCount = [...choices.values()]
    .flatMap((folderChoices) => [...folderChoices.values()])
    .filter(({ kind }) => kind === 'create').length
  return (
    <section className="transfer-mapping" aria-label="Restore folder organization">
      <h4>Restore folders and labels</h4>
      <p className="note">
        Review the destinations below. New folders follow the saved hierarchy and display order. Existing folders keep
        their names, roles and sharing permissions. Messages keep their saved flags and received dates.
      </p>
      {backups.length > 1 && (
        <Field label="Backup">
          <select
            aria-label="Backup to map"
            value={selectedIndex}
            disabled={busy}
            onChange={(event) => setSelectedIndex(Number(event.target.value))}
          >
            {backups.map(({ name }, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: two archives can have one name, and they stay in order
              <option key={index} value={index}>
                {name}
              </option>
            ))}
          </select>
        </Field>
      )}
      <p>
        {total.toLocaleString()} saved folders across {backups.length} {backups.length === 1 ? 'backup' : 'backups'}.
      </p>
      {backup && (
        <SavedFolders
          key={selectedIndex}
          backup={backup.index}
          folders={folders}
          choices={choices.get(backup.index)}
          canCreate={owner.manageMailbox !== undefined}
          disabled={busy || locked || ready}
          onChoice={(savedId, choice) => {
            // Withdraws the destinations before the choice changes, so that the parent doesn't
            // keep ones that differ from what is shown.
            props.onReady(undefined)
            choose(backup.index, savedId, choice)
          }}
        />
      )}
      {error && <Alert>{error}</Alert>}
      <StatusLine busy={busy}>{status}</StatusLine>
      <div className="transfer-buttons">
        {ready ? (
          <button
            type="button"
            disabled={busy || locked}
            onClick={() => {
              // The choices are kept, so the user continues from the mapping that was just
              // prepared.
              setReady(false)
              setStatus('')
              props.onReady(undefined)
            }}
          >
            Change folder mapping
          </button>
        ) : (
          <button
            type="button"
            className="primary"
            disabled={busy || locked || choices.size === 0}
            onClick={() => void prepare()}
          >
            {missingCount
              ? `Create ${missingCount} ${missingCount === 1 ? 'folder' : 'folders'} and use destinations`
              : 'Use selected destinations'}
          </button>
        )}
        {error && (
          <button type="button" disabled={busy || locked} onClick={load}>
            Refresh destinations
          </button>
        )}
      </div>
    </section>
  )
}

interface SavedFoldersProps {
  backup: MailBackup
  folders: readonly MailFolder[]
  /**
   * Undefined until the first proposals are made. The rows are listed without a choice until then.
   */
  choices: FolderChoices | undefined
  /**
   * If false, the option to create a folder is still shown, but can't be selected.
   */
  canCreate: boolean
  disabled: boolean
  onChoice(savedId: string, choice: FolderChoice): void
}

function SavedFolders({ backup, folders, choices, canCreate, disabled, onChoice }: SavedFoldersProps) {
  // The parent uses the selected index as this component's key, so the page and both searches
  // start over for another backup.
  const [page, setPage] = useState(0)
  const [savedFolderQuery, setSavedFolderQuery] = useState('')
  const [destinationQuery, setDestinationQuery] = useState('')
  const matches = (name: string, query: string) => toSearchForm(name).includes(toSearchForm(query))
  const matchingFolders = savedFolderOrder(backup).filter(({ name }) => matches(name, savedFolderQuery))
  // 120 matches make 3 pages, with 50, 50 and 20 folders.
  const pageCount = Math.ceil(matchingFolders.length / PAGE_SIZE)
  const readable = flattenMailboxTree(folders).filter(({ box }) => isReadable(box))
  // Filtered before it is cut, so a search also reaches folders beyond the first 200.
  const options = readable.filter(({ box }) => matches(box.name, destinationQuery)).slice(0, MAX_DESTINATIONS)
  const names = new Map(backup.mailboxes.map(({ id, name }) => [id, name]))
  return (
    <>
      {folders.length > MAX_DESTINATIONS && (
        <>
          <Field label="Find a destination folder">
            <input
              type="search"
              value={destinationQuery}
              onChange={(event) => setDestinationQuery(event.target.value)}
            />
          </Field>
          <p className="note">Up to 200 matching destinations appear in each menu. Search to find others.</p>
        </>
      )}
      {backup.mailboxes.length > PAGE_SIZE && (
        <Field label="Find a saved folder">
          <input
            type="search"
            value={savedFolderQuery}
            onChange={(event) => {
              setSavedFolderQuery(event.target.value)
              // A search can leave fewer pages. On the third page, 10 matches would show an empty
              // list, without buttons to go back.
              setPage(0)
            }}
          />
        </Field>
      )}
      <ul className="transfer-list transfer-folders">
        {matchingFolders.slice(page * PAGE_SIZE, (page + 1) * PAGE_SIZE).map((folder) => {
          const choice = choices?.get(folder.id)
          // The chosen folder may be outside the search or the first 200. It is then added in
          // front of the options, because the menu can't show a value that has no option.
          const isFilteredOut = choice?.kind === 'existing' && !options.some(({ box }) => box.id === choice.id)
          return (
            <li key={folder.id}>
              <div className="transfer-entry">
                <strong>{folder.name}</strong>
                <small>{describeLocation(folder, names)}</small>
              </div>
              <div className="transfer-destination">
                <select
                  aria-label={`Destination for ${folder.name}`}
                  value={choice?.kind === 'existing' ? choice.id : ''}
                  disabled={disabled}
                  onChange={({ target: { value } }) =>
                    onChoice(folder.id, value ? { kind: 'existing', id: value } : { kind: 'create', name: folder.name })
                  }
                >
                  <option value="" disabled={!canCreate}>
                    Create a folder
                  </option>
                  {[...(isFilteredOut ? readable.filter(({ box }) => box.id === choice.id) : []), ...options].map(
                    ({ box, depth, label }) => (
                      <option key={box.id} value={box.id}>
                        {'\u00a0\u00a0'.repeat(Math.min(depth, MAX_INDENTED_DEPTH)) + label}
                      </option>
                    ),
                  )}
                </select>
                {choice?.kind === 'create' && (
                  <input
                    type="text"
                    aria-label={`New name for ${folder.name}`}
                    placeholder="New folder name"
                    maxLength={255}
                    value={choice.name}
                    disabled={disabled}
                    onChange={(event) => onChoice(folder.id, { kind: 'create', name: event.target.value })}
                  />
                )}
              </div>
            </li>
          )
        })}
      </ul>
      {pageCount > 1 && (
        <div className="transfer-pages">
          <button type="button" disabled={page === 0} onClick={() => setPage(page - 1)}>
            Previous folders
          </button>
          <span>
            Page {page + 1} of {pageCount}
          </span>
          <button type="button" disabled={page + 1 >= pageCount} onClick={() => setPage(page + 1)}>
            Next folders
          </button>
        </div>
      )}
    </>
  )
}

/**
 * A top-level folder with the role "inbox" gives "Top level / inbox". A parent that isn't among
 * the saved folders gives "Inside saved parent".
 */
function describeLocation({ parentId, role }: BackupMailbox, names: ReadonlyMap<string, string>): string {
  const location = parentId === null ? 'Top level' : `Inside ${names.get(parentId) ?? 'saved parent'}`
  return role ? `${location} / ${role}` : location
}
