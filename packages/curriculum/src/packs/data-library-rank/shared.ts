import { sectionPatterns } from '../../form/patterns';

export const SECTIONS = ['first', 'doubt', 'fair', 'check', 'shapes', 'source', 'ai-map', 'conclusion'];
export const PAGE = sectionPatterns('ds', SECTIONS);

/** The published dataset that the made-up practice table stands in for. */
export const DATASET = '「서울시 공공도서관 도서구성 및 이용현황(2018~2023)」';
