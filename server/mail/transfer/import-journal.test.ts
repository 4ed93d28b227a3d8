import { randomBytes, randomUUID } from 'node:crypto'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { Failure } from '../../lib/failure.ts'
import { type Scope, ScopeFiles } from '../../vault/scope-files.ts'
import { ImportJournal } from './import-journal.ts'

const DAY = 24 * 60 * 60_000
const scope: Scope = ['https://mail.test/session', 'anna', 'a']

test('reviews that were left make room after a day, and imports that may be under way never do', () => {
  let now = Date.UTC(2026, 2, 1)
  const [directory, key] = [mkdtempSync(join(tmpdir(), 'tavro-')), randomBytes(32)]
  const plan = { fingerprint: 'a'.repeat(64), size: 1, name: 'a.eml', mailboxId: 'a', seen: true, receivedAt: null }
  const attempt = () => ({ id: randomUUID(), revision: randomUUID(), plan, createdAt: now, updatedAt: now })
  const items = [
    { ...attempt(), phase: 'pending', sinceState: 's1' },
    ...Array.from({ length: 999 }, () => ({ ...attempt(), phase: 'prepared' })),
  ]
  const refuse = () => new Failure(500, 'TEST', 'This is no history.')
  const rules = { label: 'mail-imports-v1', maxTextBytes: 3e6, maxFileBytes: 4e6, parse: () => ({}) }
  new ScopeFiles<object>(directory, key, { ...rules, invalidScope: refuse, unreadable: refuse }).write(scope, {
    version: 1,
    items,
  })

  const journal = new ImportJournal(directory, key, () => now)
  const review = () => journal.prepare(scope, { ...plan, fingerprint: 'b'.repeat(64) }).item
  expect(review).toThrow('Finish or discard earlier reviews')
  now += DAY + 1
  const latest = review()
  const left = journal.list(scope)
  expect([left[0]!.phase, left.at(-1), left.length]).toEqual(['pending', latest, 501])
})
