import { expect, test } from 'vitest'
import type { ContactPhotoView } from '../../../shared/contacts/contacts.ts'
import { loadPhoto } from './load-photo.ts'

const settled = () => new Promise((done) => setTimeout(done))

test('three photos at once, in their order; who no longer waits is never asked for', async () => {
  const asked: string[] = []
  const answers: (() => void)[] = []
  const photo = (_account: string, id: string) => {
    asked.push(id)
    return new Promise<ContactPhotoView>((answer) => {
      answers.push(() => answer({ count: 1, externalBlocked: false, photos: [], uri: `data:image/${id};base64,AA==` }))
    })
  }
  const contacts = { photo }
  const stops = Array.from({ length: 6 }, () => new AbortController())
  const ids = ['png', 'jpeg', 'svg+xml', 'gif', 'webp', 'late']
  const photos = ids.map((id, index) => loadPhoto(contacts, 'a', id, stops[index]!.signal).catch(() => 'gone'))
  stops[3]?.abort()
  await settled()
  expect(asked).toEqual(['png', 'jpeg', 'svg+xml'])
  answers.shift()?.()
  await settled()
  expect(asked).toEqual(['png', 'jpeg', 'svg+xml', 'webp'])
  while (answers.length) {
    answers.shift()?.()
    await settled()
  }
  expect(await Promise.all(photos)).toEqual([
    'data:image/png;base64,AA==',
    'data:image/jpeg;base64,AA==',
    undefined,
    'gone',
    'data:image/webp;base64,AA==',
    undefined,
  ])
})
