/** Names, addresses and companies that fictional people of one region have. */
export interface Region {
  /**
   * The name as the entry spells it, mostly in the local language ('Deutschland', '日本') but
   * 'Sweden' in English. Compare regions by countryCode instead, which doesn't depend on spelling.
   */
  country: string
  /**
   * Two capital letters as in ISO 3166-1, so the United Kingdom is 'GB', not 'UK'. No two entries
   * share a code.
   */
  countryCode: string
  /**
   * A lowercase ISO 639-1 code, which can differ from the country code: 'sv' goes with 'SE' and
   * 'ja' with 'JP'. It doesn't identify a region, because the United Kingdom and Nigeria both have
   * 'en'.
   */
  language: string
  /**
   * The length differs between regions, for example 16 names for Sweden, 12 for Portugal and 8 for
   * Japan. An index must therefore be taken from the length of the list at hand, not from a fixed
   * number.
   */
  given: string[]
  /**
   * An entry is one complete surname, even if it has a space ('Almeida Santos') or an apostrophe
   * ("O'Connell"). Many have letters outside ASCII, so a surname can't go unchanged into a plain
   * ASCII mail address.
   */
  surnames: string[]
  /** The postcode, the city and, if addresses have one, the region. */
  cities: [postcode: string, city: string, region?: string][]
  /**
   * Names without a house number. Their capitals follow local usage, so 'rue des Lilas' begins
   * with a small letter; don't capitalize them for uniformity.
   */
  streets: string[]
  /** The prefix, and a pattern in which each 1 is replaced with a random digit. */
  phone: [prefix: string, rest: string]
  /**
   * Each domain ends in .example, which is reserved for documentation, so mail to these companies
   * can't reach a real one. Keep to that ending for new entries. There may be as few as one
   * company, as in Japan, so several people can share an employer.
   */
  companies: [name: string, domain: string][]
  /**
   * Titles are in the language of the region, and some have a grammatical gender, such as
   * 'Zahnärztin' beside 'Buchhalter'.
   */
  jobs: string[]
  /** The indexes of suitable skin colors, from light to dark. */
  skins: number[]
}

/**
 * Splits at a comma followed by one space, and nowhere else: 'Elsa, Maja' gives two names, while
 * 'Elsa,Maja' would stay one. The Japanese lists need the same ASCII separator. An empty text
 * would give one empty string, not an empty list, and a comma and space at the end would add an
 * empty entry.
 */
const list = (text: string) => text.split(', ')

/**
 * In a phone pattern, digits other than 1 stay as they are. Sweden's '+46 7' and '0 111 11 11'
 * thus read as +46 70 and seven random digits. A 1 that has to stay belongs in the prefix, as in
 * Portugal's '+351 91'. The prefix ends with a space where the number needs one, as in '+33 6 '.
 * Repeated skin indexes add weight: with an even pick from [0, 0, 1], index 0 comes up two times
 * in three. Postcodes are strings, so '04109' keeps its leading zero.
 */
export const regions: Region[] = [
  {
    country: 'Sweden',
    countryCode: 'SE',
    language: 'sv',
    given: list(
      'Elsa, Maja, Alva, Signe, Ebba, Ingrid, Karin, Linnea, Axel, Nils, Oskar, Viggo, Sixten, Gustav, Emil, Lars',
    ),
    surnames: list(
      'Åberg, Söderström, Holmgren, Ekdahl, Wallin, Norling, Bergqvist, Sandell, Forsman, Öhman, Hedlund, Sjögren',
    ),
    cities: [
      ['114 28', 'Stockholm'],
      ['411 05', 'Göteborg'],
      ['753 20', 'Uppsala'],
      ['222 22', 'Lund'],
    ],
    streets: list('Storgatan, Birkagatan, Linnégatan, Kyrkogatan, Hamngatan, Björkvägen'),
    phone: ['+46 7', '0 111 11 11'],
    companies: [
      ['Nordkust Arkitekter', 'nordkust.example'],
      ['Björkö Trävaror', 'bjorko-trav.example'],
      ['Fjällräddning Norr', 'fjallraddning.example'],
    ],
    jobs: list('Arkitekt, Projektledare, Snickare, Ekonom, Läkare'),
    skins: [0],
  },
  {
    country: 'Deutschland',
    countryCode: 'DE',
    language: 'de',
    given: list(
      'Anke, Birgit, Clara, Friederike, Greta, Hannah, Lieselotte, Svenja, Bastian, Dieter, Jörg, Konstantin, Lukas, Matthias, Uwe, Volker',
    ),
    surnames: list(
      'Brückner, Dörfler, Engelhardt, Großmann, Hübner, Kaltenbach, Löffler, Möllers, Pfeiffer, Reinhold, Seidel, Thürmer',
    ),
    cities: [
      ['10437', 'Berlin'],
      ['50667', 'Köln'],
      ['79098', 'Freiburg'],
      ['04109', 'Leipzig'],
    ],
    streets: list('Lindenstraße, Am Mühlbach, Goethestraße, Bahnhofstraße, Seeweg, Rosengasse'),
    phone: ['+49 1', '51 1111 1111'],
    companies: [
      ['Teichbau Hübner GmbH', 'teichbau.example'],
      ['Rheinwerk Druck', 'rheinwerk-druck.example'],
      ['Praxis am Markt', 'praxis-am-markt.example'],
    ],
    jobs: list('Gartenbauingenieurin, Druckermeister, Zahnärztin, Buchhalter, Lehrerin'),
    skins: [0, 0, 1],
  },
  {
    country: 'United Kingdom',
    countryCode: 'GB',
    language: 'en',
    given: list(
      'Amelia, Beth, Charlotte, Imogen, Niamh, Priya, Rosalind, Tess, Alistair, Callum, Dev, Edmund, Finlay, Hamish, Owen, Tobias',
    ),
    surnames: list(
      "Ashcroft, Blackwood, Carmichael, Fairweather, Hargreaves, Lockhart, MacAllister, O'Connell, Pemberton, Ravenscroft, Thistlewood, Whitaker",
    ),
    cities: [
      ['EH3 6QG', 'Edinburgh'],
      ['BS8 1TH', 'Bristol'],
      ['YO1 7HH', 'York', 'North Yorkshire'],
      ['LA22 9BU', 'Ambleside', 'Cumbria'],
    ],
    streets: list('High Street, Mill Lane, Canal Walk, Orchard Road, Station Road, Castle Terrace'),
    phone: ['+44 7', '700 911 111'],
    companies: [
      ['Harbour & Finch', 'harbourfinch.example'],
      ['Lakeland Boats Ltd', 'lakelandboats.example'],
      ['St Bride’s Primary School', 'stbrides.example'],
    ],
    jobs: list('Boatbuilder, Head teacher, Solicitor, Landscape designer, Nurse'),
    skins: [0, 0, 1, 2, 3],
  },
  {
    country: 'France',
    countryCode: 'FR',
    language: 'fr',
    given: list(
      'Adèle, Camille, Élodie, Inès, Léa, Manon, Solène, Zoé, Aurélien, Bastien, Étienne, Gaël, Loïc, Mathis, Rémi, Théo',
    ),
    surnames: list(
      'Bellerose, Chevallier, Delacourt, Fontaine, Garnier, Lefèvre, Marchand, Noël, Pelletier, Rousselet, Thévenot, Vasseur',
    ),
    cities: [
      ['69002', 'Lyon'],
      ['44000', 'Nantes'],
      ['67000', 'Strasbourg'],
      ['74000', 'Annecy'],
    ],
    streets: list('rue des Lilas, quai du Moulin, avenue Jean-Jaurès, place du Marché, chemin du Lac'),
    phone: ['+33 6 ', '11 11 11 11'],
    companies: [
      ['Atelier des Roseaux', 'roseaux.example'],
      ['Librairie du Quai', 'librairie-du-quai.example'],
    ],
    jobs: list('Paysagiste, Libraire, Kinésithérapeute, Ingénieure, Pâtissier'),
    skins: [0, 0, 1, 2],
  },
  {
    country: 'Portugal',
    countryCode: 'PT',
    language: 'pt',
    given: list('Beatriz, Catarina, Inês, Leonor, Mafalda, Rita, Afonso, Duarte, Gonçalo, João, Rui, Tomás'),
    surnames: list(
      'Almeida Santos, Barbosa, Carvalho, Figueiredo, Magalhães, Nogueira, Pacheco, Sequeira, Simões, Vilela',
    ),
    cities: [
      ['4050-253', 'Porto'],
      ['1200-109', 'Lisboa'],
      ['3000-456', 'Coimbra'],
    ],
    streets: list('Rua das Flores, Travessa do Rio, Avenida da Liberdade, Largo do Carmo'),
    phone: ['+351 91', '1 111 111'],
    companies: [
      ['Azulejos do Norte', 'azulejos-norte.example'],
      ['Quinta da Ribeira', 'quinta-ribeira.example'],
    ],
    jobs: list('Ceramista, Enóloga, Advogado, Arquiteta paisagista'),
    skins: [0, 1],
  },
  {
    country: 'Nigeria',
    countryCode: 'NG',
    language: 'en',
    given: list(
      'Adaeze, Chidinma, Folake, Ngozi, Yetunde, Zainab, Babajide, Chukwuemeka, Ibrahim, Olumide, Tunde, Uche',
    ),
    surnames: list('Adebayo, Balogun, Chukwu, Eze, Ibekwe, Lawal, Nwosu, Okafor, Oyelaran, Salami'),
    cities: [
      ['101233', 'Lagos'],
      ['900211', 'Abuja'],
      ['200284', 'Ibadan', 'Oyo'],
    ],
    streets: list('Broad Street, Adeola Odeku Street, Ring Road, Marina Road'),
    phone: ['+234 80', '1 111 1111'],
    companies: [
      ['Lagoon Engineering', 'lagoon-eng.example'],
      ['Sunbird Textiles', 'sunbird.example'],
    ],
    jobs: list('Civil engineer, Textile designer, Paediatrician, Accountant'),
    skins: [3, 4],
  },
  {
    country: '日本',
    countryCode: 'JP',
    language: 'ja',
    given: list('葵, 陽菜, 美咲, 由美, 健太, 大輔, 翔, 直樹'),
    surnames: list('佐藤, 鈴木, 高橋, 渡辺, 伊藤, 山本, 中村, 小林'),
    cities: [
      ['100-0005', '千代田区', '東京都'],
      ['604-8005', '京都市', '京都府'],
    ],
    streets: list('丸の内, 三条通, 河原町'),
    phone: ['+81 90 ', '1111 1111'],
    companies: [['みどり庭園', 'midori-niwa.example']],
    jobs: list('庭師, デザイナー, 編集者'),
    skins: [0],
  },
]
