/*
 * Checks with real directories that a profile has one user at a time, and that a path too long for
 * a socket address is refused.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { onlyInstance } from './single-instance.ts'

test('of two that start at once after a crash, one works with the profile and hears of the other', async () => {
  const directory = mkdtempSync(join(tmpdir(), 'tavro-profile-'))
  // Stands in for the socket that a crash leaves behind.
  writeFileSync(join(directory, 'instance'), '')
  const opened = vi.fn()
  const started = await Promise.all([onlyInstance(directory, opened), onlyInstance(directory, opened)])
  const [only, ...others] = started.filter((one) => one !== undefined)
  expect(others).toEqual([])
  expect(opened).toHaveBeenCalledOnce()
  only!.close()
  rmSync(directory, { recursive: true })
})

test('a profile whose path is too long is refused with a reason', async () => {
  // The address has 5 + 150 + 8 = 163 bytes, more than the 103 allowed.
  await expect(onlyInstance(`/tmp/${'deep/'.repeat(30)}`, () => {})).rejects.toThrow('too long')
})
