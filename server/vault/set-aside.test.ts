/*
 * Runs `SetAside` against the real temporary directory and forces garbage collection to see when
 * memory and files are released. The tests share the folder and the running total that the module
 * keeps, so their order matters: leftover folders are swept only when a new folder is made, which
 * the first `put` here does. Checks on cleanup poll, because finalizers and deletions finish
 * later.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, test } from 'vitest'
import { SetAside } from './set-aside.ts'

setFlagsFromString('--expose-gc')
/**
 * The flag adds `gc` only to contexts created after it is set, so the function comes from a new
 * one.
 */
const collectGarbage: () => void = runInNewContext('gc')
const afterwards = <T>(look: () => T) =>
  expect.poll(() => {
    collectGarbage()
    return look()
  })

test('bytes wait on the disk for this process alone, as long as somebody holds them', async () => {
  // No process has the first number; the second one had another process before, as in a container.
  const leftovers = [4194999, process.pid].map((owner) => join(tmpdir(), `tavro-mail-${owner}-aaaaaa`))
  for (const leftover of leftovers) mkdirSync(leftover, { recursive: true })
  const before = process.memoryUsage().arrayBuffers
  let kept: SetAside | undefined = await SetAside.put([Buffer.alloc(9), Buffer.alloc(100_000_000, 'secret')])
  await afterwards(() => process.memoryUsage().arrayBuffers - before).toBeLessThan(10_000_000)
  await expect.poll(() => leftovers.filter(existsSync)).toEqual([])

  // Has to wait until the leftovers are gone, as one of them has this same prefix.
  const name = readdirSync(tmpdir()).find((each) => each.startsWith(`tavro-mail-${process.pid}-`))!
  const files = () => readdirSync(join(tmpdir(), name)).map((file) => join(tmpdir(), name, file))
  expect(readFileSync(files()[0]!).includes('secretsecret')).toBe(false)
  expect((await kept.whole()).subarray(9).equals(Buffer.alloc(100_000_000, 'secret'))).toBe(true)
  kept = undefined
  await afterwards(files).toEqual([])
})

test('a folder that the system has cleared away is made anew', async () => {
  await SetAside.put([Buffer.alloc(1)])
  for (const name of readdirSync(tmpdir()))
    if (name.startsWith(`tavro-mail-${process.pid}-`)) rmSync(join(tmpdir(), name), { recursive: true })
  expect((await (await SetAside.put([Buffer.from('here')])).whole()).toString()).toBe('here')
})

test('people whose names cost nothing leave half of the disk to the others', async () => {
  const free = () => 1000
  const outsider = { isOutsider: true, free }
  let kept: SetAside | undefined = await SetAside.put([Buffer.alloc(1000)], outsider)
  // The total before the call is compared, not the new size: 0 >= 1000 let the first one in, 1000
  // >= 1000 refuses this one.
  await expect(SetAside.put([Buffer.alloc(1)], outsider)).rejects.toMatchObject({ code: 'NO_ROOM' })
  expect((await SetAside.put([Buffer.alloc(1)], { free })).size + kept.size).toBe(1001)
  kept = undefined
  await afterwards(() =>
    SetAside.put([Buffer.alloc(1)], outsider).then(
      () => true,
      () => false,
    ),
  ).toBe(true)
})
