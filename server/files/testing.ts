import type { SeedFile } from '../../mailserver/seed.ts'
import { type MailServer, startMailServer } from '../../mailserver/server.ts'
import { readOnly } from '../../mailserver/store/files.ts'
import { basicAuthorization, type Fetcher } from '../jmap/protocol.ts'
import { withChanges, connectionFor } from '../jmap/testing.ts'
import { FilesJmap } from './files-jmap.ts'

export const ANN = { login: 'ann@example.org', password: 'secret' }
export const BOB = { login: 'bob@example.org', password: 'secret' }

export const READ = readOnly

/** Ann has the files; Bob sees what she shares. */
export function fileServer(files: SeedFile[], newerFiles = false): Promise<MailServer> {
  return startMailServer({
    rateLimits: false,
    accounts: [
      { ...ANN, displayName: 'Ann', files },
      { ...BOB, displayName: 'Bob' },
      { login: 'cleo@example.org', password: 'secret', displayName: 'Cleo' },
    ],
  }).then((server) => {
    server.faults.switches.newerFiles = newerFiles
    return server
  })
}

/** Ann's files, as one of the users reaches them. */
export async function filesOf(server: MailServer, user = ANN): Promise<FilesJmap> {
  return new FilesJmap(await connectionFor(server, user), server.account(ANN.login).id)
}

/** The same while another program saves `path` after nearly every answer: whatever was read is old by then. */
export async function busyFilesOf(server: MailServer, path: string): Promise<FilesJmap> {
  const { files } = server.account(ANN.login)
  let answers = 0
  const fetcher: Fetcher = async (...request) => {
    const answer = await fetch(...request)
    // Seven falls on another step of the work each time.
    if (++answers % 7 > 0) files.change(files.find(path)!, { modified: Date.now() })
    return answer
  }
  const { connection, account } = await filesOf(server)
  return new FilesJmap(withChanges(connection, { fetcher }), account.id)
}

/** What the mail server gives a user who asks it directly for a blob of Ann's. */
export async function blobStatus(server: MailServer, user: typeof ANN, blobId: string | null): Promise<number> {
  const url = `${server.url}/jmap/download/${server.account(ANN.login).id}/${blobId}/x`
  const headers = { authorization: basicAuthorization(user.login, user.password) }
  return (await fetch(url, { headers })).status
}
