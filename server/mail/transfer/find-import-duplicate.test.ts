/*
 * Tests findImportDuplicate with a stub that has just the members this path uses.
 */
import { expect, test } from 'vitest'
import { findImportDuplicate } from './find-import-duplicate.ts'
import type { ImportPlan } from './import-plan.ts'
import type { TransferMail } from './transfer-mail.ts'

test('a message that the server finds although it has another size is not a duplicate', async () => {
  const mail = {
    connection: { session: { coreLimits: {} } },
    account: { id: 'a' },
    page: async () => ({ ids: ['m'], emails: [{ id: 'm', size: 99 }], total: 1, isLast: true, cursor: '', state: 's' }),
    file: (email: object) => email,
    serverChecksums: async () => new Map(),
    state: async () => 's',
  } as unknown as TransferMail
  const plan = { size: 77, fingerprint: 'f' } as ImportPlan
  // The file has 77 bytes and the found message 99, so it is dropped before any checksum is
  // compared, and the first pass ends the search.
  expect(await findImportDuplicate(mail, plan, Date.now)).toEqual({ state: 's' })
})
