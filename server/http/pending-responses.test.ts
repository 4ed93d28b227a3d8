/*
 * Stub emitters with a spied destroy show which responses are closed when the total held for one
 * key exceeds its limit.
 */
import { EventEmitter } from 'node:events'
import type { ServerResponse } from 'node:http'
import { expect, test, vi } from 'vitest'
import { trackPendingResponse } from './pending-responses.ts'

test('closes only the oldest connections of a user who does not read the responses', () => {
  const respond = (key: string, megabytes: number) => {
    const response = Object.assign(new EventEmitter(), { destroy: vi.fn() })
    const user = { key, isOutsider: false }
    trackPendingResponse(response as unknown as ServerResponse, megabytes * 1_048_576, user)
    return response
  }
  const ofBen = respond('ben', 60)
  const received = respond('anna', 60)
  received.emit('finish')
  const ofAnna = Array.from({ length: 5 }, () => respond('anna', 30))
  // This exceeds the limit alone, but the newest response is never closed.
  const huge = respond('carol', 500)
  // With a limit of 64 MiB, the third, fourth and fifth each raise the total to 90, and closing
  // the oldest returns it to 60.
  expect(ofAnna.map(({ destroy }) => destroy.mock.calls.length)).toEqual([1, 1, 1, 0, 0])
  for (const { destroy } of [ofBen, received, huge]) expect(destroy).not.toHaveBeenCalled()
})
