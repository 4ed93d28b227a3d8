import { createContext, type Dispatch, type ReactNode, type SetStateAction, useContext, useMemo, useState } from 'react'
import {
  CALENDARS,
  type CalendarName,
  CONCEPT_SAMPLE_FILES,
  CONCEPT_SAMPLE_MEETINGS,
  CONCEPT_SAMPLE_PEOPLE,
  type ConceptFileEntry,
  type ConceptMeeting,
  type ConceptPerson,
} from './sample-data.ts'

export const CALENDAR_VIEWS = ['Month', 'Week', 'Day', 'Agenda'] as const

export interface ConceptModalRequest {
  kind: 'event' | 'event-detail' | 'contact' | 'folder' | 'file'
  /** The id of the record. Undefined when creating a new one. */
  id?: string
}

interface ConceptFields {
  calendarView: (typeof CALENDAR_VIEWS)[number]
  /** The month in the month view, relative to November 2026. */
  period: number
  /** The day shown in the other views. */
  day: string
  /** The calendars whose meetings are shown. */
  calendars: CalendarName[]
  meetings: ConceptMeeting[]
  people: ConceptPerson[]
  person: string
  /** Whether the details are open. In narrow windows, they replace the list. */
  personOpen: boolean
  peopleFilter: 'all' | 'favorites' | 'groups'
  peopleQuery: string
  peopleReverse: boolean
  entries: ConceptFileEntry[]
  /** The id of a folder, empty for the top level, or "@recent" or "@favorites". */
  fileLocation: string
  fileView: 'grid' | 'list'
  fileQuery: string
  file: string | null
  modal: ConceptModalRequest | null
}

type Setters = {
  [Name in keyof ConceptFields as `set${Capitalize<Name>}`]: Dispatch<SetStateAction<ConceptFields[Name]>>
}

export type ConceptStudyState = ConceptFields & Setters

const INITIAL_FIELDS: ConceptFields = {
  calendarView: 'Month',
  period: 0,
  day: '2026-11-02',
  calendars: [...CALENDARS],
  meetings: CONCEPT_SAMPLE_MEETINGS,
  people: CONCEPT_SAMPLE_PEOPLE,
  person: CONCEPT_SAMPLE_PEOPLE[0]!.id,
  personOpen: false,
  peopleFilter: 'all',
  peopleQuery: '',
  peopleReverse: false,
  entries: CONCEPT_SAMPLE_FILES,
  fileLocation: '',
  fileView: 'grid',
  fileQuery: '',
  file: null,
  modal: null,
}

const ConceptStudyContext = createContext<ConceptStudyState | null>(null)

export function ConceptStudyProvider({ children }: { children: ReactNode }) {
  const [fields, setFields] = useState(INITIAL_FIELDS)
  const setters = useMemo(() => createSetters(setFields), [])
  return <ConceptStudyContext value={{ ...fields, ...setters }}>{children}</ConceptStudyContext>
}

export function useConceptStudy(): ConceptStudyState {
  const state = useContext(ConceptStudyContext)
  if (!state) throw new Error('Concept workspace is unavailable.')
  return state
}

function createSetters(setFields: Dispatch<SetStateAction<ConceptFields>>): Setters {
  const setters = Object.keys(INITIAL_FIELDS).map((name) => {
    const field = name as keyof ConceptFields
    const set = (value: unknown) =>
      setFields((fields) => ({ ...fields, [field]: typeof value === 'function' ? value(fields[field]) : value }))
    return [`set${name[0]!.toUpperCase()}${name.slice(1)}`, set]
  })
  return Object.fromEntries(setters) as Setters
}

/** Replaces the record with the same id, or appends it. */
export function withRecord<Item extends { id: string }>(items: Item[], record: Item): Item[] {
  const exists = items.some(({ id }) => id === record.id)
  return exists ? items.map((item) => (item.id === record.id ? record : item)) : [...items, record]
}

/** Toggles whether a person or file is a favorite. */
export function withFavorite<Item extends { id: string; favorite?: boolean }>(items: Item[], id: string): Item[] {
  return items.map((item) => (item.id === id ? { ...item, favorite: !item.favorite } : item))
}
