/*
 * Drives `holdAnswer` with fake responses to check that each person has a separate limit, and that
 * finished answers no longer count.
 */
import { EventEmitter } from 'node:events'
import type { ServerResponse } from 'node:http'
import { expect, test, vi } from 'vitest'
import { holdAnswer } from './untaken-answers.ts'

test('whoever asks on and takes nothing loses the oldest answers, and nobody else loses any', () => {
  const ask = (key: string, megabytes: number) => {
    const response = Object.assign(new EventEmitter(), { destroy: vi.fn() })
    holdAnswer(response as unknown as ServerResponse, megabytes * 1_048_576, { key, isOutsider: false })
    return response
  }
  const ben = ask('ben', 60)
  const taken = ask('anna', 60)
  taken.emit('finish')
  const answers = Array.from({ length: 5 }, () => ask('anna', 30))
  const huge = ask('carol', 500)
  // Anna may have 64 MiB waiting, so her third, fourth and fifth answers each push out the oldest:
  // 90 MiB becomes 60. Carol's 500 stays, since an answer never pushes out itself.
  expect(answers.map(({ destroy }) => destroy.mock.calls.length)).toEqual([1, 1, 1, 0, 0])
  for (const { destroy } of [ben, taken, huge]) expect(destroy).not.toHaveBeenCalled()
})
