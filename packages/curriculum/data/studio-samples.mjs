/**
 * Generates three of the studio's practice tables: `node packages/curriculum/data/studio-samples.mjs`. The fourth table
 * comes from `library-usage.mjs`.
 *
 * All values are made up. The missions rely on the names of the files, their row counts and what one row stands for.
 * Published tables that match in these points can replace the files.
 */
import { saveTable, seededRandom } from './made-up.mjs';

const SAMPLES = ['zolt-project/starter/data/samples'];

// biome-ignore format: one line each keeps the names readable
const DISTRICTS = [
  '종로구', '중구', '용산구', '성동구', '광진구', '동대문구', '중랑구', '성북구', '강북구', '도봉구', '노원구', '은평구', '서대문구',
  '마포구', '양천구', '강서구', '구로구', '금천구', '영등포구', '동작구', '관악구', '서초구', '강남구', '송파구', '강동구',
];

/** Dust in each hour of the day, in percent of the day's mean. */
const HOURS = [
  92, 90, 88, 86, 87, 91, 98, 108, 118, 122, 119, 113, 107, 102, 97, 93, 92, 95, 101, 106, 107, 104, 99, 95,
];

const between = seededRandom(2025);
/** Draws one of the names at random. `weights` maps each name to its weight. */
function drawWeighted(weights) {
  let left = between(
    1,
    Object.values(weights).reduce((sum, weight) => sum + weight),
  );
  return Object.keys(weights).find((name) => {
    left -= weights[name];
    return left <= 0;
  });
}
/** Returns the value, or an empty cell with a chance of 1 in `oneIn`. */
const sometimesEmpty = (value, oneIn) => (between(1, oneIn) === 1 ? '' : value);

const stationDust = DISTRICTS.map(() => between(84, 118));
let dayDust = 45;
const airRows = Array.from({ length: 31 }, (_, day) => {
  dayDust = Math.max(18, Math.min(130, dayDust + between(-22, 22)));
  return HOURS.flatMap((hourDust, hour) =>
    DISTRICTS.map((station, index) => {
      const dust = Math.round((dayDust * hourDust * stationDust[index] * between(85, 115)) / 1_000_000);
      const fineDust = Math.round((dust * between(45, 65)) / 100);
      const date = `2025-03-${String(day + 1).padStart(2, '0')}`;
      return [date, hour, station, sometimesEmpty(dust, 150), sometimesEmpty(fineDust, 150)];
    }),
  );
}).flat();
saveTable(
  'seoul-air-quality-hourly-2025-03.csv',
  [['날짜', '시', '측정소', '미세먼지', '초미세먼지'], ...airRows],
  SAMPLES,
);

const zonesIn = Object.fromEntries(DISTRICTS.map((district) => [district, between(30, 100)]));
const FACILITIES = { 초등학교: 38, 어린이집: 30, 유치원: 27, 학원: 3, 특수학교: 2 };
const zoneRows = Array.from({ length: 1_630 }, (_, index) => [
  index + 1,
  drawWeighted(zonesIn),
  drawWeighted(FACILITIES),
  sometimesEmpty(between(1996, 2025) + between(0, 1), 80),
]);
saveTable(
  'seoul-child-safety-zones-2026-06.csv',
  [['번호', '구', '시설종류', '지정연도'], ...zoneRows],
  SAMPLES,
);

const placesIn = Object.fromEntries(DISTRICTS.map((district) => [district, between(10, 50)]));
/** `[weight, smallest area, largest area]` of each sport. Areas are in square metres. */
const SPORTS = {
  테니스장: [20, 650, 5_200],
  축구장: [16, 4_800, 8_400],
  배드민턴장: [14, 180, 1_400],
  게이트볼장: [14, 300, 900],
  체육관: [12, 600, 4_500],
  농구장: [10, 400, 900],
  수영장: [8, 500, 3_800],
  족구장: [6, 200, 600],
};
const sportWeights = Object.fromEntries(Object.entries(SPORTS).map(([sport, [weight]]) => [sport, weight]));
const placeRows = Array.from({ length: 709 }, (_, index) => {
  const sport = drawWeighted(sportWeights);
  const [, smallest, largest] = SPORTS[sport];
  return [index + 1, drawWeighted(placesIn), sport, sometimesEmpty(between(smallest, largest), 40)];
});
saveTable('seoul-public-sports-facilities-2024.csv', [['번호', '구', '종목', '면적'], ...placeRows], SAMPLES);
