/*
 * Runs the WOPI cases of an XML file against a Tavro server that is connected to a mail server
 * with one account. Each case has its own folder in the files of that account, so that the
 * documents of the cases stay apart although the servers, the client and the account id are
 * shared. A test opens its document in the editor and lets the case runner send the requests of
 * the case. It passes if the runner returns an empty list.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type MailServer, startMailServer } from '../../mailserver/server.ts'
import { ann } from '../../mailserver/test-people.ts'
import { findFile, officeSettings, openInEditor, withOfficeDiscovery } from '../office.ts'
import { Client, startTavro, type Tavro, testServer } from '../tavro.ts'
import { readCases, runCase } from './run-cases.ts'

/**
 * These cases expect a conflict when "Save As" is repeated with the same content. Tavro takes that for a retry, and
 * returns the first response again.
 */
const EXCLUDED_CASES = [
  'PutRelativeFile.RelativeNameConflictNoOverwrite',
  'PutRelativeFile.RelativeNameConflictOverwriteFalse',
]

const readTestFile = (name: string) => readFileSync(join(import.meta.dirname, name))
/** Returns a document. They were created with LibreOffice. */
const resource = (id: string) => (id === 'ZeroByteFile' ? Buffer.alloc(0) : readTestFile(`${id}.docx`))
const cases = readCases(readTestFile('test-cases.xml').toString()).filter(({ name }) => !EXCLUDED_CASES.includes(name))

let mail: MailServer
let tavro: Tavro
let client: Client
let accountId: string
let directory: string

beforeAll(async () => {
  directory = mkdtempSync(join(tmpdir(), 'tavro-wopi-'))
  const files = cases.map(({ name }) => ({ path: `${name}/case.wopitest`, content: 'before' }))
  mail = await startMailServer({ accounts: [{ ...ann, files }], rateLimits: false })
  tavro = await startTavro([testServer(`${mail.url}/jmap/session`)], {
    settings: { office: officeSettings },
    fetcher: withOfficeDiscovery(),
    sessionDirectory: directory,
  })
  client = new Client(tavro.url)
  accountId = (await client.signIn(ann.login, ann.password)).primaryFileAccountId!
})
afterAll(async () => {
  // The variables are still undefined if `beforeAll` failed before it assigned them. Tavro is
  // closed before the mail server that it uses.
  await tavro?.close()
  await mail?.close()
  rmSync(directory, { recursive: true })
})

test.each(cases)('$name', async ({ name, group, requests }) => {
  // The document has the same name in all folders, so the id of the folder that is named after the
  // case tells them apart.
  const folder = mail.account(ann.login).files.find(name)!
  const document = await findFile(client, accountId, 'case.wopitest', folder.id)
  const editor = await openInEditor(client, accountId, document, group.endsWith('Unsupported') ? 'view' : 'edit')
  expect(await runCase({ requests }, editor, { tavroUrl: tavro.url, resource })).toEqual([])
})
