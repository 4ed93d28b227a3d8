/*
 * Checks how scope files are looked up when the same username is typed with different capitals,
 * using a fixed key and a temporary directory.
 */
import { hash } from 'node:crypto'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { isString } from '../../shared/lib/record.ts'
import { type Scope, ScopeFiles } from './scope-files.ts'
import { VaultFile } from './vault-file.ts'

const key = Buffer.alloc(32, 7)
const scopeOf = (username: string): Scope => ['https://mail.test/', username, 'a']

test('finds the file of a user who types their name differently, and one that is named after the typed name', () => {
  const directory = mkdtempSync(join(tmpdir(), 'tavro-scope-files-'))
  const fail = () => new Error('unexpected') as never
  const files = new ScopeFiles<string>(directory, key, {
    label: 'notes',
    maxTextBytes: 100,
    maxFileBytes: 1000,
    parse: (content) => (isString(content) ? content : undefined),
    invalidScope: fail,
    unreadable: fail,
  })
  files.write(scopeOf('Ben@mail.test'), 'new')
  expect(files.read(scopeOf('ben@mail.test'))).toBe('new')

  // Builds a file by hand under the exact spelling: the label and the JSON of the scope serve as
  // binding, and their hash as file name. The text is JSON, so it includes the quotes.
  const typed = Buffer.from(`notes:${JSON.stringify(scopeOf('BEN@mail.test'))}`)
  new VaultFile(join(directory, hash('sha256', typed)), key, typed).writeText('"old"')
  // The file for the exact spelling wins, although "new" is stored for the same name in other
  // capitals.
  expect(files.read(scopeOf('BEN@mail.test'))).toBe('old')
})
