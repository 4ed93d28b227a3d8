/*
 * Saves the signed-in mailboxes as a JSON file and reads such a file back in. The accounts from a
 * file are kept in component state and shown as one row per mailbox, where the user picks a
 * server. Nothing is connected until the button of a row passes the server id and username to
 * `onConnect`. Exporting and importing run through the same task, so they share one place for
 * errors.
 */
import { useState } from 'react'
import type { PublicSession } from '../../shared/accounts/session.ts'
import { readTextFile } from '../lib/read-text-file.ts'
import { downloadBlob } from '../lib/start-download.ts'
import { Alert } from '../ui/Alert.tsx'
import { FileButton } from '../ui/FileButton.tsx'
import { StatusLine } from '../ui/StatusLine.tsx'
import { useTask } from '../ui/use-task.ts'
import { ACCOUNT_LIST_BYTES, exportAccountList, type ListedAccount, parseAccountList } from './account-list.ts'
import { MAX_CONNECTIONS } from './connection-state.ts'
import './account-list-transfer.css'

interface AccountListTransferProps {
  /**
   * Written to the exported file, compared with the imported rows and counted against
   * `MAX_CONNECTIONS`.
   */
  sessions: PublicSession[]
  /** The mail servers to choose from. */
  choices: { id: string; label: string }[]
  /**
   * Comes from the parent and also locks the controls of the imported rows, unlike `isReading`,
   * which belongs to the task of this component.
   */
  busy: boolean
  onConnect(serverId: string, username: string): void
}

/**
 * The message spells out the limit, so it has to be changed together with `ACCOUNT_LIST_BYTES`.
 */
const LIMIT = { maxBytes: ACCOUNT_LIST_BYTES, tooLarge: 'Account-list files must be smaller than 32 KiB.' }

/** Exports and imports the list of mailboxes, to set up another installation. Importing it doesn't sign in to them. */
export function AccountListTransfer({ sessions, choices, busy, onConnect }: AccountListTransferProps) {
  const [accounts, setAccounts] = useState<ListedAccount[]>([])
  const { busy: isReading, error, run } = useTask()

  const exportList = () =>
    run(async () => {
      const list = new Blob([exportAccountList(sessions)], { type: 'application/json' })
      downloadBlob('tavro-accounts.json', list)
    }, 'The account list could not be exported.')
  // Uses the first file and ignores any others.
  const importList = ([file]: File[]) => {
    // Emptied before the read starts, so that after a failed read the error doesn't stand above
    // the accounts of an earlier file.
    setAccounts([])
    run(
      async () => setAccounts(parseAccountList(await readTextFile(file!, LIMIT))),
      'This account list could not be read.',
    )
  }

  return (
    <details className="account-list-transfer">
      <summary>Move your account list</summary>
      <p>
        Export mailbox usernames and server names, then sign in again on another Tavro installation. Passwords, tokens,
        mail and settings are not included.
      </p>
      <div className="account-list-actions">
        <button type="button" disabled={busy || !sessions.length} onClick={exportList}>
          Export account list
        </button>
        <FileButton
          label="Account list file"
          accept=".json,application/json"
          disabled={busy || isReading}
          onFiles={importList}
        >
          Import account list
        </FileButton>
      </div>
      {isReading && <StatusLine busy>Reading account list...</StatusLine>}
      {error && <Alert className="connection-error">{error}</Alert>}
      {accounts.length > 0 && (
        <>
          <p>
            Choose the configured server for each mailbox. Importing does not sign in or change existing connections.
          </p>
          {accounts.map((account) => (
            <ImportedAccount
              key={JSON.stringify(account)}
              account={account}
              sessions={sessions}
              choices={choices}
              busy={busy}
              onConnect={onConnect}
            />
          ))}
          <button type="button" disabled={busy} onClick={() => setAccounts([])}>
            Clear imported list
          </button>
        </>
      )}
    </details>
  )
}

interface ImportedAccountProps extends AccountListTransferProps {
  account: ListedAccount
}

/**
 * Keeps the server choice of one imported mailbox. The button needs a chosen server, a mailbox
 * that isn't connected there yet and room for another connection, so it stays disabled once
 * `sessions.length` reaches `MAX_CONNECTIONS`.
 */
function ImportedAccount({ account, sessions, choices, busy, onConnect }: ImportedAccountProps) {
  const { username, serverLabel } = account
  // Not preselected, because the same id can belong to another server in this installation.
  const [serverId, setServerId] = useState('')
  // Both parts must match. With `ann` signed in on server `a`, choosing `a` shows "Already
  // connected", while choosing `b` still allows signing in with the same username.
  const isConnected = sessions.some((session) => session.serverId === serverId && session.username === username)
  return (
    <div className="imported-account">
      <strong>{username}</strong>
      <span>From {serverLabel}</span>
      <select
        aria-label={`Server for ${username}`}
        value={serverId}
        disabled={busy}
        onChange={(event) => setServerId(event.target.value)}
      >
        <option value="">Choose a server</option>
        {choices.map(({ id, label }) => (
          <option key={id} value={id}>
            {label}
          </option>
        ))}
      </select>
      <button
        type="button"
        disabled={busy || !serverId || isConnected || sessions.length >= MAX_CONNECTIONS}
        onClick={() => onConnect(serverId, username)}
      >
        {isConnected ? 'Already connected' : 'Sign in to this mailbox'}
      </button>
    </div>
  )
}
