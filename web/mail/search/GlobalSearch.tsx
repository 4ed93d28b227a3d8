import { Icon } from '../../ui/Icon.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { useMail } from '../use-mail.ts'
import './global-search.css'

/** `onOptions` opens the search options; without it there are none. */
export function GlobalSearch({ onOptions }: { onOptions?: () => void }) {
  const input = useMail((mail) => mail.searchInput)
  const query = useMail((mail) => mail.query)
  const setQuery = useMail((mail) => mail.setQuery)
  const searchNow = useMail((mail) => mail.searchNow)
  const searching = useMail((mail) => mail.searching)
  const clear = () => {
    setQuery('')
    input.current?.focus()
  }
  return (
    // biome-ignore lint/a11y/useSemanticElements: the styles know it by its class
    <div role="search" className="global-search">
      <Icon name="search" />
      <input
        ref={input}
        type="search"
        maxLength={500}
        placeholder="Search all mail"
        aria-label="Search all mail"
        title="Search all mail (/)"
        aria-keyshortcuts="/"
        value={query}
        onChange={(event) => setQuery(event.target.value)}
        onKeyDown={({ key }) => key === 'Enter' && searchNow()}
      />
      {query && <IconButton name="x" label="Clear search" className="search-clear" onClick={clear} />}
      {onOptions && (
        <IconButton
          name="settings-2"
          label="Search options"
          className={searching ? 'has-search' : ''}
          onClick={onOptions}
        />
      )}
    </div>
  )
}
