import { isUtf8 } from 'node:buffer'

/**
 * A quoted-printable text in UTF-8, as old phones write it. If a line ends with "=", the text continues on the next
 * one.
 */
const ENCODED_TEXT = /(?<![^\n])(?=[^:\r\n]*QUOTED-PRINTABLE)(?=[^:\r\n]*UTF-8)[^:\r\n]*:(?:.*=\r\n)*.*/gi
const ENCODED_BYTES = /(?:=[\dA-F]{2}(?:=\r\n(?==))?)+/gi
/**
 * The positions of the components of a name or address. Stalwart loses a component if the line is folded within its
 * position.
 */
const COMPONENT_POSITIONS = /JSCOMPS="[^"]*"/gi

const ADDRESS = /(?<![^\n])(?:[\w-]+\.)?ADR[;:].*(?:\r\n[ \t].*)*/gi
/** The start of an address, its first seven fields, and an eighth one. */
const EIGHT_FIELDS = /^((?:"[^"]*"|[^":])*:)((?:(?:\\.|[^\\;])*;){7})((?:\\.|[^\\;])*)(?<!=)$/

/** A label that people have entered in an Android phone, in vCard 2.1: "TEL;X-Glo:0905…". */
const ANDROID_LABEL = /(?<![^\n])(TEL|EMAIL|ADR)((?:;[^;:\r\n]*)*?);X-([A-Z\d-]+)(?=[;:])/gi

/** The label of the entry in the same group, such as "item1.X-ABLabel:Boat". */
const LABEL = /(?<![^\n])[\w-]+\.X-ABLabel[;:].*\r\n(?:[ \t].*\r\n)*/gi

/** The label with which Apple and Google mark a wedding anniversary, such as "item1.X-ABDATE:2019-06-22". */
const ANNIVERSARY_LABEL = /(?<![^\n])([\w-]+)\.X-ABLabel(?:;[^:\r\n]*)?:_\$!<Anniversary>!\$_/i

/** A date such as 1984-01-02, which may be without a year. */
const HYPHENATED_DATE =
  /^((?:[\w-]+\.)?(?:BDAY|ANNIVERSARY|DEATHDATE)(?:;[^:\r\n]*)?:)(\d{4}|--)-?(\d\d?)-(\d\d?)(?!\d)(.*)/gim

/** Corrects a vCard where mail servers would misread or lose something. */
export function toParsableText(text: string): string {
  const corrections = [
    withUnfoldedPositions,
    withStandardAnniversary,
    withStandardLabels,
    withLabelsLast,
    withoutWholeAddresses,
    withoutCutCharacters,
    withBasicDates,
  ]
  return corrections.reduce((corrected, correct) => correct(corrected), text)
}

const withUnfoldedPositions = (text: string) => text.replace(COMPONENT_POSITIONS, unfold)

/**
 * Phones truncate long texts, sometimes in the middle of a character. Mail servers take such a text for binary data and
 * leave out the street or family name. So incomplete characters are removed.
 */
function withoutCutCharacters(text: string): string {
  return text.replace(ENCODED_TEXT, (property) =>
    property.replace(ENCODED_BYTES, (written) => {
      const bytes = Buffer.from(written.replace(/[=\r\n]/g, ''), 'hex')
      if (isUtf8(bytes)) return written
      const whole = Buffer.from(bytes.toString().replaceAll('\uFFFD', ''))
      return whole.toString('hex').toUpperCase().replace(/../g, '=$&')
    }),
  )
}

/** Removes the hyphens from dates where vCard doesn't allow them. Mail servers would misread them. */
function withBasicDates(text: string): string {
  const isNew = isVersion4(text)
  return text.replace(HYPHENATED_DATE, (line, head: string, year: string, month: string, day: string, time: string) => {
    if (/VALUE=TEXT/i.test(head) || !(isNew || year === '--')) return line
    return head + year + month.padStart(2, '0') + day.padStart(2, '0') + time.replaceAll(':', '')
  })
}

/**
 * In vCard 3.0, Google adds the whole address as an eighth field. Mail servers take it for a field of RFC 9554, and
 * then ignore the field for the street.
 */
function withoutWholeAddresses(text: string): string {
  if (isVersion4(text)) return text
  return text.replace(ADDRESS, (property) => {
    const [, head, fields, wholeAddress] = EIGHT_FIELDS.exec(unfold(property)) ?? []
    if (fields === undefined) return property
    return head + (fields === ';;;;;;;' ? `;;${wholeAddress};;;;` : fields.slice(0, -1))
  })
}

/** Mail servers ignore the labels of Android phones, but not those in the form that Apple and Google use. */
function withStandardLabels(text: string): string {
  return text.replace(ANDROID_LABEL, (_, property: string, parameters: string, label: string, position: number) => {
    const group = `label${position}`
    return `${group}.X-ABLabel:${label}\r\n${group}.${property}${parameters}`
  })
}

/**
 * If labels are between the other lines, Stalwart changes the order of vCards with more than 20 lines. Then people would
 * call a fax number instead of the first number.
 */
function withLabelsLast(text: string): string {
  const labels = text.match(LABEL)?.join('') ?? ''
  return text.replace(LABEL, '').replace(/(?=END:VCARD\s*$)/i, () => labels)
}

/**
 * Adds the wedding anniversary in the standard form, because mail servers ignore those of Apple, Google, Outlook, GNOME
 * and KDE. Most of these programs only read their own, so it stays.
 */
function withStandardAnniversary(text: string): string {
  const [, group] = ANNIVERSARY_LABEL.exec(text) ?? []
  const name = group ? `${group}\\.X-ABDATE` : 'X-(?:[\\w-]+-)?ANNIVERSARY'
  // One of the parameters says that the year is only a placeholder.
  const [, parametersAndDate] = new RegExp(`(?<![^\\n])${name}([;:].+)`, 'i').exec(text) ?? []
  if (!parametersAndDate || /(?<![^\n])ANNIVERSARY[;:]/i.test(text)) return text
  return text.replace(/(?=END:VCARD\s*$)/i, () => `ANNIVERSARY${parametersAndDate}\r\n`)
}

function isVersion4(text: string): boolean {
  return /^VERSION:4/im.test(text)
}

/** Joins the lines of folded properties. */
export function unfold(text: string): string {
  return text.replace(/\r\n[ \t]/g, '')
}
