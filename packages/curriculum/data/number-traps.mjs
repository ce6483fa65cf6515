/**
 * Generates the practice tables about number traps: `node packages/curriculum/data/number-traps.mjs`.
 *
 * The missions rely on the subway table's columns, its 24 rows, and the boarding numbers in its first and last row.
 * They rely on the whole park table, because students look for its oddly written values. If you replace the subway
 * table with the published one, adapt the missions.
 */
import { saveTable, seededRandom } from './made-up.mjs';

const STARTER = ['data-number-traps/starter/data'];

/** `[line, station, boarding passengers]`. A missing number is drawn at random. */
const STOPS = [
  ['우이신설선', '신설동', 2_410],
  ['공항철도 1호선', '서울역'],
  ['경의선', '서울역'],
  ['경부선', '서울역'],
  ['5호선', '종로3가'],
  ['5호선', '을지로4가'],
  ['5호선', '동대문역사문화공원'],
  ['4호선', '서울역'],
  ['4호선', '동대문'],
  ['4호선', '동대문역사문화공원'],
  ['4호선', '충무로'],
  ['3호선', '종로3가'],
  ['3호선', '을지로3가'],
  ['3호선', '충무로'],
  ['2호선', '시청'],
  ['2호선', '을지로3가'],
  ['2호선', '을지로4가'],
  ['2호선', '동대문역사문화공원'],
  ['2호선', '신설동'],
  ['1호선', '서울역'],
  ['1호선', '시청'],
  ['1호선', '종로3가'],
  ['1호선', '신설동'],
  ['1호선', '동대문', 14_541],
];

const between = seededRandom(2026);
const rides = STOPS.map(([line, station, known]) => {
  const boarding = known ?? between(2_600, 29_000);
  const leaving = Math.round((boarding * between(88, 113)) / 100);
  // The published table ends each row with a comma, as if a seventh column followed.
  return [...quoted(['20260803', line, station, boarding, leaving, '20260806']), ''];
});
const RIDES_HEAD = ['사용일자', '노선명', '역명', '승차총승객수', '하차총승객수', '등록일자'];
saveTable('seoul-subway-20260803.csv', [quoted(RIDES_HEAD), ...rides], STARTER);

const PARKS = [
  ['구름다리공원', '182,400㎡', '1998-05-05', '구름다리, 산책로, 화장실', '도봉구'],
  ['귀뚜라미공원', '9,850㎡', '2004-09-18', '놀이터, 분수대', '중랑구'],
  ['낮달공원', '24,300㎡ (연못 1,200㎡ 포함)', '1987-04-05', '연못, 정자, 음악분수', '강서구'],
  ['다람쥐공원', '41,750.00㎡', '2011-10-22', '분수령 쉼터, 약수터', '은평구'],
  ['달팽이공원', '', '2016-06-03', '놀이터, 모래밭', '중랑구'],
  ['물수제비공원', '96,200㎡', '2009-07-11', '바닥에서 물이 솟는 광장, 그늘막', '강동구'],
  ['바람개비공원', '약 30만㎡', '2002-05-01', '', '강서구'],
  ['반딧불이공원', '58,310', '2013-08-15', '운동장, 분수(공사 중)', '은평구'],
  ['별똥별공원', '13,020㎡', '2018-12-01', '별 보는 언덕, 매점', '도봉구'],
  ['보슬비공원', '7,400㎡', '1995-03-29', '긴 의자, 운동 기구', '구로구'],
  ['소금쟁이공원', '길이 2.1km', '2014-04-12', '자전거길, 징검다리', '구로구'],
  ['솔방울공원', '66,100㎡', '1991-11-02', '', '중랑구'],
  ['실개울공원', '31,900㎡', '2007-06-16', '물놀이장, 분수대, 화장실', '강동구'],
  ['조각구름공원', '4,980㎡', '1989-05-20', '분수를 없앤 자리의 꽃밭', '중랑구'],
  ['종이배공원', '12,600 ㎡', '2000-10-08', '연못, 오리배', '강서구'],
  ['첫눈공원', '20,500㎡', '2019-01-05', '눈썰매장, 매점', '도봉구'],
  ['휘파람공원', '115,800㎡', '2005-04-30', '야외무대, 분수대 2곳', '은평구'],
];
const PARKS_HEAD = ['연번', '공원명', '면적', '개원일', '주요시설', '지역'];
saveTable(
  'seoul-parks.csv',
  [PARKS_HEAD, ...PARKS.map((park, index) => [index + 1, ...park])].map(quoted),
  STARTER,
);

function quoted(values) {
  return values.map((value) => `"${value}"`);
}
