/*
 * Runs the instance lock against the real file system and real sockets, to check who gets a
 * profile and which paths are refused.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { acquireInstanceLock } from './instance-lock.ts'

test('lets only one of two instances that start at the same time after a crash use the profile', async () => {
  const directory = mkdtempSync(join(tmpdir(), 'tavro-profile-'))
  // A plain file plays the socket left by a crash: connecting to it fails, so the winner has to
  // remove it before it can listen.
  writeFileSync(join(directory, 'instance'), '')
  const onOpen = vi.fn()
  const locks = await Promise.all([acquireInstanceLock(directory, onOpen), acquireInstanceLock(directory, onOpen)])
  const [lock, ...others] = locks.filter((server) => server !== undefined)
  expect(others).toEqual([])
  // The loser's check for a listening instance is itself a connection, which makes the winner call
  // `onOpen`.
  expect(onOpen).toHaveBeenCalledOnce()
  lock!.close()
  rmSync(directory, { recursive: true })
})

test('explains that the path of the profile is too long', async () => {
  await expect(acquireInstanceLock(`/tmp/${'deep/'.repeat(30)}`, () => {})).rejects.toThrow('too long')
})
