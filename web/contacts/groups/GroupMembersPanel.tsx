/*
 * Lists the members of one contact group page by page and offers to write to the whole group. The
 * panel hands a page loader to a paged list and then reads the rows, totals and errors back from
 * that list's store. Writing goes through a recipient review, whose result is passed to the
 * compose command of the workspace. Each member with a contact record opens that contact, within
 * the current account or through a workspace command for another one.
 */
import { useEffect, useState } from 'react'
import type { ContactSummary, GroupMember, GroupMembersPage } from '../../../shared/contacts/contacts.ts'
import { useStore } from '../../lib/use-store.ts'
import { Alert } from '../../ui/Alert.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { GroupRecipientsReview } from '../../workspace/recipients/GroupRecipientsReview.tsx'
import { usePagedList } from '../../workspace/use-paged-list.ts'
import { contactSubtitle } from '../contacts-view.ts'
import { useContactAccount, useContacts } from '../use-contacts.ts'
import './group-members.css'

/**
 * The id of a row is the member's `uid`, not a contact id, because a member can match several
 * contact records or none.
 */
type MemberRow = GroupMember & { id: string }
/**
 * `queryState` carries the `state` of a page under the name that the `page` function reads it by,
 * where it is sent to the source as `state` again.
 */
type MemberPage = Omit<GroupMembersPage, 'items'> & { items: MemberRow[]; queryState: string }

const ERROR_MESSAGES = { first: 'Group members could not load.', more: 'More group members could not load.' }

/** Shows the members of the open group. */
export function GroupMembersPanel({ group }: { group: ContactSummary }) {
  const { id } = group
  const contacts = useContacts()
  const { source, accountId } = useContactAccount()
  const compose = useStore(contacts.workspace.commands, (commands) => commands.compose)
  const [isWriting, setIsWriting] = useState(false)
  // The name covers both the account and the group, so equal group ids in two accounts do not
  // share a name. Encoding the pair as JSON keeps the parts apart: account "a" and group "b" give
  // ["a","b"].
  const list = usePagedList<MemberRow, MemberPage>(
    {
      name: JSON.stringify([accountId, id]),
      async page({ position, queryState }, signal) {
        const { items, ...page } = await source.group(accountId, id, { position, state: queryState }, signal)
        return { ...page, items: items.map((item) => ({ ...item, id: item.uid })), queryState: page.state }
      },
    },
    ERROR_MESSAGES,
  )
  // biome-ignore lint/correctness/useExhaustiveDependencies: loading the group again creates a new object
  useEffect(() => {
    // `group` is not read here, but it has to stay a dependency. Reloading the same group leaves
    // the id and so the list's name unchanged, and only the new object causes the members to be
    // synchronized again.
    list.sync()
  }, [list, group])
  const { rows, total, position, loading, loadingMore, error, lastPage } = useStore(list, (state) => state)
  return (
    <section className="card group-members" aria-label="Group members">
      <header>
        <h3>Group members{typeof total === 'number' && ` (${total})`}</h3>
        <button type="button" disabled={!compose} onClick={() => setIsWriting(true)}>
          Write to group
        </button>
      </header>
      {error && (
        <Alert retryLabel="Refresh members" onRetry={contacts.refresh}>
          {error}
        </Alert>
      )}
      {lastPage && lastPage.unavailableAccounts.length > 0 && (
        <p>Some contact accounts could not be read. Their member references are preserved.</p>
      )}
      <ul>
        {rows.map((member) => (
          <Member key={member.uid} member={member} />
        ))}
      </ul>
      {loading && <StatusLine busy>Loading group members...</StatusLine>}
      {total === 0 && <p>This group has no members yet.</p>}
      {position !== null && position.nextPosition !== null && !error && (
        <button type="button" disabled={loadingMore} aria-busy={loadingMore} onClick={list.loadMore}>
          Load more members
        </button>
      )}
      {isWriting && (
        <GroupRecipientsReview
          contacts={source}
          accountId={accountId}
          id={id}
          onClose={() => setIsWriting(false)}
          onCompose={(to) => {
            // The review is closed before the message is composed. The command is called
            // optionally because it can be absent, which is also what disables the button above.
            setIsWriting(false)
            compose?.({ to })
          }}
        />
      )}
    </section>
  )
}

/**
 * A member without a contact record stays visible as a placeholder instead of being dropped.
 * Otherwise the first record stands for the member and supplies the name, the subtitle and the
 * target of the link.
 */
function Member({ member }: { member: GroupMember }) {
  const contacts = useContacts()
  const openContact = useStore(contacts.workspace.commands, (commands) => commands.openContact)
  const { source, accountId } = useContactAccount()
  const [first] = member.contacts
  if (!first) {
    return (
      <li>
        <strong>Unavailable contact</strong>
        <small>Its reference is kept in this group.</small>
      </li>
    )
  }
  const open = () => {
    // Keeps the current list, unless the member is in another account.
    if (first.accountId === accountId) contacts.openById({ accountId, id: first.id })
    else openContact?.(first.accountId, first.id)
  }
  // Undefined if the source does not list the account. The subtitle then simply omits it, as it
  // does when there is only one account to choose from.
  const account = source.accounts.find(({ id }) => id === first.accountId)?.name
  const subtitle = first.kind === 'group' ? 'Nested group' : contactSubtitle(first)
  // Three matching records add " / 3 matching contact records", while a single one adds nothing.
  const copiesText = member.contacts.length > 1 ? ` / ${member.contacts.length} matching contact records` : ''
  return (
    <li>
      <button type="button" className="link" onClick={open}>
        {first.name}
      </button>
      <small>{[subtitle, source.accounts.length > 1 && account].filter(Boolean).join(' · ') + copiesText}</small>
    </li>
  )
}
