/*
 * Renders the loaded details of a contact as cards: addresses, personal details, notes and the
 * parts of the name. A card without content is left out entirely, so a contact with few details
 * shows no empty boxes. Kinds and contexts are translated through shared lists of labels, and a
 * value that isn't in its list is mostly shown as it is.
 */
import { anniversaryKinds, anniversaryText } from '../../../shared/contacts/contact-dates.ts'
import {
  addressContexts,
  type ContactPostalAddress,
  componentText,
  nameKinds,
} from '../../../shared/contacts/contact-structures.ts'
import type { ContactCardDetail } from '../../../shared/contacts/contacts.ts'
import { isolateLines } from '../../safe-html/isolate-lines.tsx'
import { Icon } from '../../ui/Icon.tsx'
import { DetailRow } from './DetailRow.tsx'

/** Types from older vCards that don't describe the use of an address. */
const IGNORED_CONTEXTS = ['pref', 'postal', 'parcel', 'dom', 'intl']

/** The details of a contact that are not in the list. */
export function ContactProfile({ detail }: { detail: ContactCardDetail }) {
  const { structuredName, addresses, notes } = detail
  // Separators are only the text between the parts. A name made up of nothing else gets no
  // section.
  const nameParts = structuredName.components.filter(({ kind }) => kind !== 'separator')
  return (
    <>
      {addresses.length > 0 && (
        <section className="card" aria-label="Addresses">
          {addresses.map((address) => (
            <PostalAddress key={address.id} address={address} />
          ))}
        </section>
      )}
      <PersonalDetails detail={detail} />
      {notes.length > 0 && (
        <details className="card" open>
          <summary>
            <Icon name="notebook-pen" /> Notes ({notes.length})
          </summary>
          {notes.map(({ id, note }) => (
            <p key={id} dir="auto" className="contact-note">
              {isolateLines(note)}
            </p>
          ))}
        </details>
      )}
      {nameParts.length > 0 && (
        <details className="card">
          <summary>Name details</summary>
          <dl className="contact-name-parts">
            {nameParts.map(({ key, kind, value }) => (
              <div key={key}>
                <dt>{nameKinds.find((option) => option.kind === kind)?.label ?? kind}</dt>
                <dd>{value}</dd>
              </div>
            ))}
          </dl>
        </details>
      )}
    </>
  )
}

function PostalAddress({ address }: { address: ContactPostalAddress }) {
  const { full, components, ordered, separator, countryCode, coordinates, timeZone, contexts } = address
  // With the contexts "pref" and "work", only "work" is left and looked up. If nothing is left, as
  // with "pref" alone, the row is labeled "Address".
  const uses = contexts
    .filter((context) => !IGNORED_CONTEXTS.includes(context))
    .map((context) => addressContexts.find((option) => option.context === context)?.label ?? context)
  const extraDetails = [
    countryCode && `Country code: ${countryCode}`,
    coordinates && `Coordinates: ${coordinates}`,
    timeZone && `Time zone: ${timeZone}`,
  ].filter(Boolean)
  // The complete text wins over the components. These are joined with their own separator only if
  // they are ordered, and with commas otherwise. The country code is the last resort, and then
  // appears both here and in the details below.
  return (
    <DetailRow icon="map-pin" label={uses.join(', ') || 'Address'}>
      {full || componentText(components, ordered ? separator : ', ') || countryCode}
      {extraDetails.length > 0 && (
        <details>
          <summary>Address details</summary>
          {extraDetails.map((line) => (
            <p key={String(line)}>{line}</p>
          ))}
        </details>
      )}
    </DetailRow>
  )
}

/**
 * Titles after the first, anniversaries and categories share one card. A single title without any
 * of the others gives no card, because it is already shown in the header of the contact.
 */
function PersonalDetails({
  detail: { titles, organizations, anniversaries, categories },
}: {
  detail: ContactCardDetail
}) {
  // The first one is displayed below the name.
  const otherTitles = titles.slice(1)
  if (otherTitles.length + anniversaries.length + categories.length === 0) return null
  // Covers both an id that matches no organization and an organization with an empty name.
  const organizationName = (id: string) =>
    organizations.find((organization) => organization.id === id)?.name || 'Unavailable organization'
  // An anniversary of an unknown kind is labeled with the kind itself, and one with an empty kind
  // with "Anniversary".
  return (
    <section className="card" aria-label="Personal details">
      {otherTitles.map(({ id, name, organizationId }) => (
        <DetailRow key={id} icon="briefcase" label="Work">
          {name}
          {organizationId && ` · ${organizationName(organizationId)}`}
        </DetailRow>
      ))}
      {anniversaries.map((date) => (
        <DetailRow
          key={date.id}
          icon="gift"
          label={anniversaryKinds.find(({ kind }) => kind === date.kind)?.label ?? (date.kind || 'Anniversary')}
        >
          {anniversaryText(date)}
        </DetailRow>
      ))}
      {categories.length > 0 && (
        <DetailRow icon="tags" label="Tags">
          {categories.join(', ')}
        </DetailRow>
      )}
    </section>
  )
}
