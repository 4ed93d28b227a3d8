import type { ContactSummary, GroupMembersPage } from '../../../shared/contacts/contacts.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'

/**
 * Returns the ids of contacts to export, with the members of groups. The card of a group only refers to them, so it
 * would be empty for everyone else.
 */
export async function withMembers(
  { group }: Pick<ContactsSource, 'group'>,
  accountId: string,
  contacts: Pick<ContactSummary, 'id' | 'kind'>[],
  stop: AbortSignal,
): Promise<string[]> {
  const kinds = new Map(contacts.map(({ id, kind }) => [id, kind]))
  // The loop also visits the groups that it adds.
  for (const [id, kind] of kinds) {
    if (kind !== 'group') continue
    let position: number | null = 0
    let state: string | undefined
    while (position !== null) {
      const page: GroupMembersPage = await group(accountId, id, { position, state }, stop)
      const members = page.items.flatMap((item) => item.contacts.filter((member) => member.accountId === accountId))
      for (const member of members) if (!kinds.has(member.id)) kinds.set(member.id, member.kind)
      position = page.nextPosition
      state = page.state
    }
  }
  return [...kinds.keys()]
}
