/**
 * Generates the practice table of Seoul's public libraries: `node packages/curriculum/data/library-usage.mjs`.
 *
 * The missions rely on its columns, its 26 rows in this order, the numbers in `LOANS`, and the 3 libraries of 종로구.
 * All other numbers are made up. If you replace the table with the published one, do so in all three starters, and
 * adapt the missions.
 */
import { saveTable, seededRandom } from './made-up.mjs';

const LIBRARIES = {
  서울도서관: 1,
  종로구: 3,
  중구: 6,
  용산구: 5,
  성동구: 8,
  광진구: 7,
  동대문구: 9,
  중랑구: 7,
  성북구: 13,
  강북구: 6,
  도봉구: 8,
  노원구: 9,
  강동구: 8,
  송파구: 12,
  강남구: 18,
  서초구: 9,
  관악구: 14,
  동작구: 8,
  영등포구: 6,
  금천구: 5,
  구로구: 13,
  양천구: 10,
  강서구: 9,
  마포구: 7,
  서대문구: 5,
  은평구: 11,
};
const LOANS = { 서울도서관: 1_565_412, 종로구: 298_381, 강남구: 7_284_906, 은평구: 6_035_251 };
const BOOKS = { 서울도서관: 523_418 };

const between = seededRandom(2023);
const rows = Object.entries(LIBRARIES).map(([name, libraries]) => {
  const loans = LOANS[name] ?? libraries * between(210_000, 430_000) + between(0, 999);
  const users = Math.round((loans * between(90, 260)) / 100);
  const books = BOOKS[name] ?? libraries * between(52_000, 98_000) + between(0, 999);
  return [name, libraries, loans, users, books];
});

saveTable(
  'seoul-library-usage-2018-2023.csv',
  [['구분', '도서관수', '대출건수', '이용자수', '도서수'], ...rows],
  ['data-library-rank/starter/data', 'data-before-sharing/starter/data', 'zolt-project/starter/data/samples'],
);
