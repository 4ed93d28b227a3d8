import { Icon } from '../../ui/Icon.tsx'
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
        <div key={id} className="nav-row">
          <button
            type="button"
            className="navitem"
            onClick={() => {
              applySearch(query, criteria)
              slots?.closeNavigation()
            }}
          >
            <Icon name="search" />
            <span title={name}>{name}</span>
          </button>
        </div>
      ))}
    </>
  )
}
