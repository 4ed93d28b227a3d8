import type { SeedFile } from '../../mailserver/seed.ts'
import { type MailServer, startMailServer } from '../../mailserver/server.ts'
import { readOnly } from '../../mailserver/store/files.ts'
import { basicAuthorization } from '../jmap/protocol.ts'
import { serviceFor } from '../jmap/testing.ts'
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
  return new FilesJmap(await serviceFor(server, user), server.account(ANN.login).id)
}

/** What the mail server gives a user who asks it directly for a blob of Ann's. */
export async function blobStatus(server: MailServer, user: typeof ANN, blobId: string | null): Promise<number> {
  const url = `${server.url}/jmap/download/${server.account(ANN.login).id}/${blobId}/x`
  const headers = { authorization: basicAuthorization(user.login, user.password) }
  return (await fetch(url, { headers })).status
}
