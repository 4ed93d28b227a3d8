import { afterAll, beforeEach, describe, expect, test } from 'vitest'
import { startMailServer } from '../../../mailserver/server.ts'
import type { ContactCard } from '../../../mailserver/store/contacts.ts'
import type { ShareDetail } from '../../../shared/accounts/sharing.ts'
import { connectionFor } from '../../jmap/testing.ts'
import { person } from '../testing.ts'
import { AddressBookActions } from './address-book-actions.ts'
import { addressBookSharing } from './address-book-sharing.ts'

const [anna, ben, cleo] = ['anna', 'ben', 'cleo'].map((name) => ({
  login: `${name}@tavro.test`,
  password: 'tavro',
  displayName: name,
})) as [Login, Login, Login]
type Login = Record<'login' | 'password' | 'displayName', string>

const mail = await startMailServer({ accounts: [anna, ben, cleo], rateLimits: false })
const { contacts, id: accountId } = mail.account(anna.login)
const connectionOf = async (user: Login) => await connectionFor(mail, user)
const own = await connectionOf(anna)
const books = new AddressBookActions(own, accountId)
beforeEach(() => mail.faults.clear())
afterAll(() => mail.close())

const names = async () => (await books.readManagerView()).items.map(({ name }) => name)

/** A change of a book as somebody asks for it who has just looked. */
async function shown(name: string) {
  const { state, items } = await books.readManagerView()
  const { id, name: expectedName } = items.find((book) => book.name === name)!
  return { state, id, expectedName }
}
async function create(name: string) {
  const { state } = await books.readManagerView()
  return (await books.manage({ kind: 'create', state, name })).id
}

describe('an address book', () => {
  test('is made, named, chosen for new contacts and deleted, each once', async () => {
    const id = await create(' Club ')
    expect(contacts.viewOf(contacts.books.get(id)!, mail.account(anna.login))).toMatchObject({
      name: 'Club',
      isSubscribed: true,
    })
    const rename = { kind: 'rename', ...(await shown('Club')), name: 'Pond club' }
    mail.faults.add({ at: 'AddressBook/set', effect: 'apply-then-drop' })
    await expect(books.manage(rename)).rejects.toMatchObject({ status: 409, code: 'BOOK_UNCERTAIN' })
    expect(await books.manage(rename)).toEqual({ id, unchanged: true })

    await books.manage({ kind: 'default', ...(await shown('Pond club')) })
    const remove = async () => books.manage({ kind: 'delete', ...(await shown('Pond club')) })
    await expect(remove()).rejects.toMatchObject({ code: 'BOOK_DEFAULT' })
    contacts.defaultBookId = 'a'
    const card = contacts.addCard([id], person('Ann'))
    await expect(remove()).rejects.toMatchObject({ code: 'BOOK_NOT_EMPTY' })
    contacts.cards.remove(card.id)
    const again = { kind: 'delete', ...(await shown('Pond club')) }
    expect(await books.manage(again)).toEqual({ id })
    expect(await books.manage(again)).toEqual({ id, unchanged: true })
    expect(await names()).not.toContain('Pond club')
  })

  test('leaves nothing behind that somebody was just writing into it', async () => {
    const [id, other] = [await create('Leaving'), await create('Staying')]
    const home = (await books.readManagerView()).items[0]!.id
    const late: ContactCard[] = []
    mail.faults.meanwhile = (method) => {
      if (method === 'ContactCard/changes' && late.length === 0)
        late.push(contacts.addCard([id], person('Late')), contacts.addCard([id, other], person('Later')))
    }
    expect(await books.manage({ kind: 'delete', ...(await shown('Leaving')) })).toEqual({ id })
    expect(late.map((card) => [...contacts.cards.get(card.id)!.addressBookIds])).toEqual([[home], [other]])
  })

  test('is renamed although another one was made since', async () => {
    await create('Garden')
    const rename = { kind: 'rename', ...(await shown('Garden')), name: 'Orchard' }
    await create('Meadow')
    expect(await books.manage(rename)).toEqual({ id: rename.id })
    expect(await names()).toEqual(expect.arrayContaining(['Orchard', 'Meadow']))
  })

  test('is left alone when the request is old or not sound', async () => {
    await create('Family')
    await create('family')
    const { state, ...view } = await shown('family')
    for (const [action, code] of [
      [{ kind: 'create', state, name: 'Family' }, 'BOOK_EXISTS'],
      [{ kind: 'create', state, name: 'é'.repeat(128) }, 'INVALID_BOOK'],
      [{ kind: 'create', state, name: ' ' }, 'INVALID_BOOK'],
      [{ kind: 'create', state: 'n', name: 'New' }, 'BOOK_CHANGED'],
      [{ kind: 'rename', state, ...view, name: 'Family' }, 'BOOK_EXISTS'],
      [{ kind: 'rename', state, ...view, expectedName: 'Old', name: 'New' }, 'BOOK_CHANGED'],
      [{ kind: 'rename', state, ...view, id: 'gone', name: 'New' }, 'BOOK_CHANGED'],
    ] as const)
      await expect(books.manage(action), code).rejects.toMatchObject({ code })
    expect(await names()).toEqual(expect.arrayContaining(['Family', 'family']))
  })
})

describe('sharing an address book', () => {
  const grant = (detail: ShareDetail, user: Login, ...granted: string[]) => ({
    id: detail.id,
    revision: detail.revision,
    principalId: mail.account(user.login).id,
    rights: Object.fromEntries(detail.rights.map((right) => [right, granted.includes(right)])),
  })

  test('opens it to a person who is found by address, and closes it again', async () => {
    const id = await create('Recipes')
    const sharing = addressBookSharing(own, accountId)
    const { items } = await sharing.search(id, ben.login)
    expect(items).toMatchObject([{ id: mail.account(ben.login).id }])
    const detail = await sharing.detail(id)
    expect(detail).toMatchObject({ rights: ['mayRead', 'mayWrite', 'mayShare', 'mayDelete'], entries: [] })
    const action = grant(detail, ben, 'mayRead', 'mayWrite', 'mayShare')
    expect(await sharing.save(action)).toEqual({ id })
    expect(await sharing.save(action)).toEqual({ id, unchanged: true })

    const asBen = addressBookSharing(await connectionOf(ben), accountId)
    const seen = await asBen.detail(id)
    await expect(asBen.save(grant(seen, cleo, 'mayRead', 'mayDelete'))).rejects.toMatchObject({
      code: 'BOOK_SHARING_PERMISSION',
      message: 'You cannot grant a permission you do not hold.',
    })
    expect(await asBen.save(grant(seen, cleo, 'mayRead'))).toEqual({ id })

    const after = await sharing.detail(id)
    expect(after.entries).toHaveLength(2)
    for (const { id: principalId } of after.entries)
      await sharing.save({ id, principalId, revision: (await sharing.detail(id)).revision, rights: null })
    expect(contacts.books.get(id)!.shareWith.size).toBe(0)
  })
})
