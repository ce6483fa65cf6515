/**
 * Generates the practice tables of one air quality station: `node packages/curriculum/data/air-days.mjs`.
 *
 * All numbers are made up. The missions rely on the daily dust values below, and on the number of months with more
 * dust on weekdays than on weekends. If you replace the files with the published tables, adapt the missions.
 */
import { saveTable, seededRandom } from './made-up.mjs';

const STARTER = ['data-one-number/starter/data'];
const WEEKDAYS = ['일', '월', '화', '수', '목', '금', '토'];

/** Fine dust (PM10) from the first day of the month to the last. */
// biome-ignore format: a week or so in each line
const MARCH = [
  36, 33, 41, 45, 38, 30, 25, 31, 38, 44,
  47, 58, 63, 84, 71, 55, 46, 39, 21, 16,
  42, 49, 52, 48, 43, 38, 45, 46, 168, 51, 28,
];
// biome-ignore format: a week or so in each line
const AUGUST = [
  22, 25, 30, 33, 27, 24, 19, 17, 21, 26,
  31, 28, 23, 20, 18, 27, 34, 40, 36, 32,
  26, 23, 29, 35, 45, 38, 30, 25, 15, 13, 27,
];

/** Mean dust of the months without a daily table, as `[weekends, weekdays]`. */
const OTHER_MONTHS = {
  1: [41.8, 44.2],
  2: [43.5, 40.1],
  4: [45.9, 47.0],
  5: [38.7, 33.9],
  6: [30.4, 29.8],
  7: [20.6, 22.3],
  9: [19.8, 21.5],
  10: [27.1, 28.4],
  11: [35.2, 33.0],
  12: [37.4, 39.9],
};

const between = seededRandom(2024);

function daysOf(month, dust) {
  return dust.map((value, index) => {
    const date = `2024-${String(month).padStart(2, '0')}-${String(index + 1).padStart(2, '0')}`;
    const weekday = WEEKDAYS[new Date(`${date}T00:00Z`).getUTCDay()];
    // Caps PM2.5: on the worst day, much of the dust is coarse.
    const fineDust = Math.round((Math.min(value, 90) * between(44, 62)) / 100);
    const nitrogenDioxide = between(11, 42);
    const ozone = 62 - nitrogenDioxide + between(-7, 7);
    return [date, weekday, value, fineDust, ozone, nitrogenDioxide];
  });
}

function meansOf(days) {
  const isWeekend = ([, weekday]) => weekday === '토' || weekday === '일';
  return [days.filter(isWeekend), days.filter((day) => !isWeekend(day))].map((group) => {
    const sum = group.reduce((total, [, , value]) => total + value, 0);
    return Math.round((sum * 10) / group.length) / 10;
  });
}

const DAY = ['날짜', '요일', '미세먼지_PM10', '초미세먼지_PM25', '오존', '이산화질소'];
const march = daysOf(3, MARCH);
const august = daysOf(8, AUGUST);
saveTable('jongno-air-daily-202403.csv', [DAY, ...march], STARTER);
saveTable('jongno-air-daily-202408.csv', [DAY, ...august], STARTER);

const months = Object.entries({ ...OTHER_MONTHS, 3: meansOf(march), 8: meansOf(august) });
saveTable(
  'jongno-pm10-weekend-weekday-2024.csv',
  [
    ['월', '주말_평균', '평일_평균'],
    ...months.map(([month, means]) => [`${month}월`, ...means.map((mean) => mean.toFixed(1))]),
  ],
  STARTER,
);
