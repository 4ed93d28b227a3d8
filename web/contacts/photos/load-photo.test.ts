/*
 * Checks the limit, the order and the cancellation of loadPhoto with a fake source whose answers
 * the test releases by hand.
 */
import { expect, test } from 'vitest'
import type { ContactPhotoView } from '../../../shared/contacts/contacts.ts'
import { loadPhoto } from './load-photo.ts'

/**
 * A timer fires after the pending promise callbacks, so the queue has settled when this resolves.
 */
const waitForTasks = () => new Promise((done) => setTimeout(done))

test('loads three photos at a time in order, and none that is no longer needed', async () => {
  const requestedIds: string[] = []
  // Holds one function per request in the order of asking, so shift answers the oldest.
  const responses: (() => void)[] = []
  const photo = (_account: string, id: string) => {
    requestedIds.push(id)
    return new Promise<ContactPhotoView>((resolve) => {
      responses.push(() =>
        resolve({ count: 1, externalBlocked: false, photos: [], uri: `data:image/${id};base64,AA==` }),
      )
    })
  }
  const contacts = { photo }
  const stops = Array.from({ length: 6 }, () => new AbortController())
  const ids = ['png', 'jpeg', 'svg+xml', 'gif', 'webp', 'late']
  const photos = ids.map((id, index) => loadPhoto(contacts, 'a', id, stops[index]!.signal).catch(() => 'gone'))
  // Cancels "gif" while it still waits for one of the three places, so it must never be requested.
  stops[3]?.abort()
  await waitForTasks()
  expect(requestedIds).toEqual(['png', 'jpeg', 'svg+xml'])
  responses.shift()?.()
  await waitForTasks()
  expect(requestedIds).toEqual(['png', 'jpeg', 'svg+xml', 'webp'])
  // Each answer can free a place for a waiting photo, which adds a response. Answering "jpeg", for
  // example, lets "late" start.
  while (responses.length) {
    responses.shift()?.()
    await waitForTasks()
  }
  // "svg+xml" and "late" are answered, but their types are not accepted, so they give undefined
  // instead of a rejection.
  expect(await Promise.all(photos)).toEqual([
    'data:image/png;base64,AA==',
    'data:image/jpeg;base64,AA==',
    undefined,
    'gone',
    'data:image/webp;base64,AA==',
    undefined,
  ])
})
