/*
 * Runs ImportJournal on encrypted history files in fresh temporary directories. One test fills a
 * history to its limit and moves a fake clock to make room; the other carries a started import
 * over to a new scope.
 */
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
/**
 * The properties stand in the order that importPlan creates, because a stored plan is only
 * accepted if its JSON text stays the same.
 */
const plan = { fingerprint: 'a'.repeat(64), size: 1, name: 'a.eml', mailboxId: 'a', seen: true, receivedAt: null }

test('removes abandoned reviews after a day, but never pending imports', () => {
  let now = Date.UTC(2026, 2, 1)
  const [directory, key] = [mkdtempSync(join(tmpdir(), 'tavro-')), randomBytes(32)]
  const attempt = () => ({ id: randomUUID(), revision: randomUUID(), plan, createdAt: now, updatedAt: now })
  const items = [
    { ...attempt(), phase: 'pending', sinceState: 's1' },
    ...Array.from({ length: 999 }, () => ({ ...attempt(), phase: 'prepared' })),
  ]
  const createFailure = () => new Failure(500, 'TEST', 'Invalid history.')
  const rules = { label: 'mail-imports-v1', maxTextBytes: 3e6, maxFileBytes: 4e6, parse: () => ({}) }
  new ScopeFiles<object>(directory, key, { ...rules, invalidScope: createFailure, unreadable: createFailure }).write(
    scope,
    {
      version: 1,
      items,
    },
  )

  const journal = new ImportJournal(directory, key, () => now)
  // Another fingerprint is needed here, as the stored one would match the pending attempt and
  // return it as existing.
  const prepareReview = () => journal.prepare(scope, { ...plan, fingerprint: 'b'.repeat(64) }).item
  expect(prepareReview).toThrow('Finish or discard earlier reviews')
  now += DAY + 1
  const latestReview = prepareReview()
  const remaining = journal.list(scope)
  // Of 999 stale reviews, ceil(999 / 2) = 500 are removed. The pending attempt, 499 reviews and
  // the new one make 501.
  expect([remaining[0]!.phase, remaining.at(-1), remaining.length]).toEqual(['pending', latestReview, 501])
})

test('finishes an import although the user gets another name in the meantime', () => {
  const journal = new ImportJournal(mkdtempSync(join(tmpdir(), 'tavro-')), randomBytes(32), Date.now)
  const renamed: Scope = [scope[0], 'anna.berg', scope[2]]
  const { item } = journal.prepare(scope, plan)
  const pending = journal.start(scope, { ...item, state: 's1' }).item
  // Another browser has signed in with the new name.
  expect(journal.list(renamed)).toEqual([])
  // The list call above has cached an empty history for the new name. Unless the move dropped it,
  // finish would not find the attempt.
  journal.move(scope, renamed)
  expect(journal.finish(renamed, pending, { phase: 'imported', emailId: 'm' })).toMatchObject({ phase: 'imported' })
})
