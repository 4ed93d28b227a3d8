/*
 * Lists the saved searches below a heading, or renders nothing if there are none. A click applies
 * the stored query together with its criteria and then closes the navigation, so that the results
 * can be seen.
 */
import { NavigationEntry } from '../../ui/NavigationEntry.tsx'
import { useShellSlots } from '../../ui/ShellSlot.tsx'
import { useMail } from '../use-mail.ts'

export function SavedSearches() {
  const searches = useMail((mail) => mail.savedSearches)
  const applySearch = useMail((mail) => mail.applySearch)
  const slots = useShellSlots()
  if (searches.length === 0) return null
  return (
    <>
      <h2 className="nav-heading">SAVED SEARCHES</h2>
      {searches.map(({ id, name, query, criteria }) => (
        <NavigationEntry
          key={id}
          icon="search"
          name={name}
          onOpen={() => {
            applySearch(query, criteria)
            slots?.closeNavigation()
          }}
        />
      ))}
    </>
  )
}
