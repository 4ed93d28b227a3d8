import { perSignIn } from '../../jmap/per-sign-in.ts'
import { last } from '../../mime/headers.ts'
import { messageHeaders } from '../../mime/parse.ts'
import type { Account } from '../account.ts'
import type { Call } from '../call.ts'
import type { ListedFolder } from '../folders/folders.ts'
import type { Place } from '../ids.ts'
import { cachedSource, recordMove } from '../message-memory.ts'
import { writeToProvider } from '../provider-errors.ts'
import { fetchByUid } from '../reading/fetch-messages.ts'
import { toRefusalError } from './refusal-error.ts'
import { messageIdOf } from './store-message.ts'

/** Whether the response to the last move had no new UIDs. Some servers announce UIDPLUS but don't return them. */
const moveReports = perSignIn<{ isMissing: boolean }, Account>(() => ({ isMissing: false }))

/** Moves messages of one folder and records their new places. `gone` has those that somebody else has removed. */
export async function moveMessages(
  call: Call,
  places: Place[],
  target: ListedFolder,
): Promise<{ movedPlaces: Place[]; gone: number[] }> {
  const { account } = call
  const [{ path }] = places as [Place]
  const { mailbox } = account
  const isOrdered = places.length === 1 || !mailbox.mixesUpMovedUids
  const willReport = isOrdered && mailbox.capabilities.has('UIDPLUS') && !moveReports(account).isMissing
  const fingerprints = willReport ? undefined : await readFingerprints(account, places)
  const first = willReport ? undefined : (target.status?.uidNext ?? (await mailbox.select(target.path)).uidNext)
  const uids = places.map(({ uid }) => uid)
  const moved = await writeToProvider(call, (mailbox) => mailbox.move(path, uids, target.path), toRefusalError)
  moveReports(account).isMissing = !moved.uids && moved.gone.length === 0
  for (const uid of moved.gone) fingerprints?.delete(uid)
  const reported = isOrdered ? moved.uids : undefined
  const newUids = reported ?? (fingerprints && (await findNewUids(account, target.path, first ?? 1, fingerprints)))
  const uidValidity = moved.uidValidity ?? target.status?.uidValidity ?? (await mailbox.select(target.path)).uidValidity
  const located = places.flatMap((from) => {
    const uid = newUids?.get(from.uid)
    return uid === undefined ? [] : [{ from, to: { path: target.path, uidValidity, uid } }]
  })
  for (const { from, to } of located) recordMove(account, from, to)
  return { movedPlaces: located.map(({ to }) => to), gone: moved.gone }
}

/** Identify a message in its new folder. Some messages have no Message-ID, and some share one. */
const IDENTIFYING_HEADERS = ['Message-ID', 'Date', 'From', 'Subject']

interface Fingerprint {
  messageId: string | undefined
  headers: string
}

function fingerprintOf(header: Buffer): Fingerprint {
  const fields = messageHeaders(header)
  return {
    messageId: messageIdOf(header),
    headers: JSON.stringify(IDENTIFYING_HEADERS.map((name) => last(fields, name))),
  }
}

/** Returns the fingerprints by UID. Messages that were just stored are cached. */
async function readFingerprints(account: Account, places: Place[]): Promise<Map<number, Fingerprint>> {
  const cached = await Promise.all(places.map((place) => cachedSource(account, place)))
  const others = await fetchByUid(
    account.mailbox,
    places.filter((_, index) => !cached[index]),
    { headers: IDENTIFYING_HEADERS },
  )
  return new Map(
    places.flatMap(({ uid }, index) => {
      const header = cached[index] ?? others.get(uid)?.headers
      return header ? [[uid, fingerprintOf(header)]] : []
    }),
  )
}

/**
 * Finds moved messages in their new folder if the server doesn't report their new UIDs. Returns the new UID for each
 * old one.
 */
async function findNewUids(
  { mailbox }: Account,
  path: string,
  first: number,
  fingerprints: ReadonlyMap<number, Fingerprint>,
): Promise<Map<number, number>> {
  const rows = await mailbox.fetch(path, `${first}:*`, { headers: IDENTIFYING_HEADERS })
  const copies = rows
    .sort((a, b) => b.uid - a.uid)
    .flatMap(({ uid, headers }) => (headers ? [{ uid, ...fingerprintOf(headers) }] : []))
  // Most servers keep the order, which distinguishes two copies of the same message.
  const newestFirst = [...fingerprints].sort(([a], [b]) => b - a)
  return new Map(
    newestFirst.flatMap(([uid, { messageId, headers }]) => {
      const isSame = (copy: Fingerprint) => messageId !== undefined && copy.messageId === messageId
      // Some servers change other header fields when they store a message.
      const copy = copies.find((copy) => copy.headers === headers) ?? copies.find(isSame)
      if (!copy) return []
      copies.splice(copies.indexOf(copy), 1)
      return [[uid, copy.uid]]
    }),
  )
}
