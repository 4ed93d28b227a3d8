/*
 * Checks which parts of a message `calendarParts` accepts, how it merges duplicates and where it
 * stops searching.
 */
import { expect, test } from 'vitest'
import { calendarParts } from './calendar-parts.ts'

const part = (partId: string, more: object) => ({ partId, blobId: `b${partId}`, ...more })

test('finds calendar files by type or name, anywhere in the message, without duplicates', () => {
  const invitation = part('2', { type: 'Text/Calendar; method=REQUEST' })
  const attached = part('4', { type: 'application/octet-stream', name: ' Trip.ICS ' })
  const structure = {
    type: 'multipart/mixed',
    subParts: [
      { type: 'multipart/alternative', subParts: [part('1', { type: 'text/plain' }), invitation] },
      { partId: '3', type: 'text/calendar' },
      null,
      attached,
    ],
  }
  // Has the same part id as the invitation in the structure. The later entry replaces the earlier
  // one but keeps its place, so the named version comes first. Part 3 is left out because it has
  // no `blobId`.
  const namedInvitation = { ...invitation, name: 'Site visit.ics' }
  expect(calendarParts({ bodyStructure: structure, attachments: [namedInvitation, attached] })).toEqual([
    namedInvitation,
    attached,
  ])
  expect(calendarParts({})).toEqual([])
})

test('limits the depth and the number of parts', () => {
  const nested = (depth: number): object =>
    depth ? { subParts: [nested(depth - 1)] } : part('1', { type: 'text/calendar' })
  // The outermost part has depth 0, so the calendar part sits at depth 30, the last one allowed,
  // or at 31.
  expect([calendarParts({ bodyStructure: nested(30) }), calendarParts({ bodyStructure: nested(31) })]).toMatchObject([
    [{ partId: '1' }],
    [],
  ])
  // The ids differ, so only the limit can shorten the list.
  const many = Array.from({ length: 1001 }, (_, index) => part(String(index), { name: 'a.ics' }))
  expect(calendarParts({ attachments: many })).toHaveLength(1000)
})
