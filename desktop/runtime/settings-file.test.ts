import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { readSettings, type Settings } from './settings-file.ts'

/** A settings file of an earlier version, which still has to work after an update: see `server/stored-data.test.ts`. */
const STORED =
  '{"server":{"sessionUrl":"https://mail.test/jmap"},"servers":[{"id":"server-dc0ad8c58626ca4c","label":"mail.test","sessionUrl":"https://mail.test/jmap","allowedOrigins":["https://mail.test"],"password":true,"drafts":true,"mailActions":true,"sending":true}],"provider":"gmail"}'

test('reads the settings of an earlier version', async () => {
  const directory = mkdtempSync(join(tmpdir(), 'tavro-settings-'))
  writeFileSync(join(directory, 'settings.json'), STORED)
  const settings = await readSettings(directory)
  rmSync(directory, { recursive: true })
  expect(settings).toEqual(JSON.parse(STORED))
  // If the type changes, this no longer compiles or no longer matches.
  const typed: Settings = {
    server: { sessionUrl: 'https://mail.test/jmap' },
    servers: [
      {
        id: 'server-dc0ad8c58626ca4c',
        label: 'mail.test',
        sessionUrl: 'https://mail.test/jmap',
        allowedOrigins: ['https://mail.test'],
        password: true,
        drafts: true,
        mailActions: true,
        sending: true,
      },
    ],
    provider: 'gmail',
  }
  expect(typed).toEqual(JSON.parse(STORED))
})
