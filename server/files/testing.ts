import type { SeedFile } from '../../mailserver/seed.ts'
import { type MailServer, startMailServer } from '../../mailserver/server.ts'
import { READ_ONLY_RIGHTS } from '../../mailserver/store/files.ts'
import { basicAuthorization, type Fetcher } from '../jmap/protocol.ts'
import { connectionFor, withChanges } from '../jmap/testing.ts'
import { FilesJmap } from './files-jmap.ts'

export const ANN = { login: 'ann@example.org', password: 'secret' }
export const BOB = { login: 'bob@example.org', password: 'secret' }

export const READ = READ_ONLY_RIGHTS

/** Ann owns the files. Bob only sees what she shares. */
export function fileServer(files: SeedFile[], newerFiles = false): Promise<MailServer> {
  return startMailServer({
    rateLimits: false,
    accounts: [
      { ...ANN, displayName: 'Ann', files },
      { ...BOB, displayName: 'Bob García' },
      { login: 'cleo@example.org', password: 'secret', displayName: 'Cleo' },
    ],
  }).then((server) => {
    server.faults.switches.newerFiles = newerFiles
    return server
  })
}

/** Ann's files, as one of the users can access them. */
export async function filesOf(server: MailServer, user = ANN): Promise<FilesJmap> {
  return new FilesJmap(await connectionFor(server, user), server.account(ANN.login).id)
}

/**
 * Like `filesOf`, but another program saves `path` after most responses, so everything that was read is already
 * outdated.
 */
export async function busyFilesOf(server: MailServer, path: string): Promise<FilesJmap> {
  const { files } = server.account(ANN.login)
  let responses = 0
  const fetcher: Fetcher = async (...request) => {
    const response = await fetch(...request)
    // Skips every seventh response, which is a different step of the work each time.
    if (++responses % 7 > 0) files.change(files.find(path)!, { modified: Date.now() })
    return response
  }
  const { connection, account } = await filesOf(server)
  return new FilesJmap(withChanges(connection, { fetcher }), account.id)
}

/** The status of a direct request to the mail server for a blob in Ann's account. */
export async function blobStatus(server: MailServer, user: typeof ANN, blobId: string | null): Promise<number> {
  const url = `${server.url}/jmap/download/${server.account(ANN.login).id}/${blobId}/x`
  const headers = { authorization: basicAuthorization(user.login, user.password) }
  return (await fetch(url, { headers })).status
}
